#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <utility>

namespace kq {

// A call from a plugin's page that blocks the page until it has the answer. The call comes in on the thread
// that draws all windows, and the answer comes from the plugins' thread. Thread-safe.
class BlockingCall {
  public:
    std::string ask(std::string call) {
        std::scoped_lock lock(mutex);
        if (!begin) return "later";
        if (!call.empty()) {
            // Only one call at a time. A page may contain several frames, and another frame may still be
            // waiting for its answer.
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
    // The page makes its call on the thread that draws all windows, which must not be blocked for long. So if
    // the answer is too long or comes too late, the page fetches it by a web request instead.
    static constexpr int most_times_asked = 20;
    static constexpr std::size_t longest_quick_answer = 64 << 10;

    std::mutex mutex;
    std::function<void(std::string call)> begin;  // starts a call; empty = the plugin has ended
    bool is_under_way = false;
    std::string answer;
    int times_asked = 0;
};

}  // namespace kq
