#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>

namespace kq {

// A call that blocks a plugin's page, and its answer. The thread of the windows asks for the answer, the
// plugins' thread provides it. Thread-safe.
class BlockingCall {
  public:
    std::string ask(std::string call) {
        std::scoped_lock lock(mutex);
        if (!begin) return "later";
        if (!call.empty()) {
            // only one call at a time: another frame of the page may already have made one
            if (std::exchange(is_under_way, true)) return "later";
            answer.clear();
            times_asked = 0;
            begin(std::move(call));
        } else if (++times_asked > most_times_asked || answer.size() > longest_quick_answer) {
            return "later";
        }
        return answer;
    }
    void open(std::function<void(std::string call)> work) {
        std::scoped_lock lock(mutex);
        begin = std::move(work);
    }
    void close() { open({}); }
    void set_answer(std::string text) {
        std::scoped_lock lock(mutex);
        is_under_way = false;
        answer = std::move(text);
    }
    std::string take_answer() {
        std::scoped_lock lock(mutex);
        return std::exchange(answer, "");
    }

  private:
    // The calls run on the thread that also draws all windows, so these limits keep that thread free. The
    // page fetches longer answers by a web request.
    static constexpr int most_times_asked = 20;
    static constexpr std::size_t longest_quick_answer = 64 << 10;

    std::mutex mutex;
    std::function<void(std::string call)> begin;  // none = the plugin has ended
    bool is_under_way = false;
    std::string answer;
    int times_asked = 0;
};

}  // namespace kq
