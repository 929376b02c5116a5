#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/reply.h"

namespace kq {

// Single flight: tasks that ask the same question while its answer is on its way share that answer. The first
// task does the work, the others get its result. The text `question` tells whether two questions are the
// same. Runtime thread only.
template <class T = void>
class SharedAnswers {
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
        // If the owner has been reset meanwhile and has asked again, the newer entry stays.
        if (auto own = waiting.find(question); own != waiting.end() && own->second == others)
            waiting.erase(own);
        for (auto& other : *others) other.send(answer);
        co_return answer;
    }
    // For an owner that has only one question.
    Task<T> get(Runtime& runtime, Work work) { return get(runtime, "", std::move(work)); }

    bool is_on_its_way(const std::string& question = "") const { return waiting.contains(question); }

  private:
    using Others = std::vector<ReplySender<Result<T>>>;
    std::map<std::string, std::shared_ptr<Others>> waiting;
};

}  // namespace kq
