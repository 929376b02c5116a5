#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/json.h"
#include "runtime/reply.h"

namespace kq {

// Identical requests that are under way at the same time share one: whoever comes first does the work, the
// others get what he gets. A text tells what is identical.
class SharedRequests {
  public:
    explicit SharedRequests(Runtime& runtime) : runtime(runtime) {}

    Task<Json> run(std::string key, std::function<Task<Json>()> work) {
        if (auto first = waiting.find(key); first != waiting.end()) {
            auto [sender, receiver] = make_reply<Result<Json>>(runtime);
            first->second.push_back(std::move(sender));
            auto answer = co_await receiver.wait();
            co_return answer ? std::move(*answer) : fail("Anfrage abgebrochen");
        }
        waiting[key];
        auto answer = co_await work();
        auto others = waiting.extract(key);
        for (auto& other : others.mapped()) other.send(answer);
        co_return answer;
    }

  private:
    Runtime& runtime;
    std::map<std::string, std::vector<ReplySender<Result<Json>>>> waiting;
};

}  // namespace kq
