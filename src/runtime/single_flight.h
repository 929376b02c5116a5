#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/reply.h"

namespace kq {

// Single flight: if several tasks ask the same question at the same time, only the first one does the work,
// and the others get its result. `question` is a text that identifies the question. Runtime thread only.
template <class T = void>
class SingleFlight {
  public:
    using Work = std::function<Task<T>()>;

    Task<T> get(Runtime& runtime, std::string question, Work work) {
        if (auto first = waiting.find(question); first != waiting.end()) {
            auto [sender, receiver] = make_reply<Result<T>>(runtime);
            first->second->push_back(std::move(sender));
            auto answer = co_await receiver.wait();
            co_return answer ? std::move(*answer) : fail("failure.requestLost");
        }
        auto others = waiting[question] = std::make_shared<Others>();
        auto answer = co_await work();
        // Remove the entry from `waiting` only if it belongs to this task. While `work` was running, this
        // object may have been reset, for example by a new login. Then another task may have asked the same
        // question and added a new entry, which must stay.
        if (auto own = waiting.find(question); own != waiting.end() && own->second == others)
            waiting.erase(own);
        for (auto& other : *others) other.send(answer);
        co_return answer;
    }
    // Like the function above, but without `question`. For an object that is only used for a single question.
    Task<T> get(Runtime& runtime, Work work) { return get(runtime, "", std::move(work)); }

    bool is_on_its_way(const std::string& question = "") const { return waiting.contains(question); }

  private:
    using Others = std::vector<ReplySender<Result<T>>>;
    std::map<std::string, std::shared_ptr<Others>> waiting;
};

}  // namespace kq
