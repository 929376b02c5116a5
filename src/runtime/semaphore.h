#pragma once

#include <deque>

#include "runtime/reply.h"

namespace kq {

enum class Priority { none, first };

// A semaphore: at most `at_once` tasks work at the same time. The others wait in the order in which they
// came. Tasks with `Priority::first` go to the front of the queue. Runtime thread only.
class Semaphore {
  public:
    explicit Semaphore(int at_once) : state(std::make_shared<State>(at_once)) {}

    // Waits for a turn. The turn ends when the returned pointer is deleted.
    boost::asio::awaitable<std::shared_ptr<void>> take(Runtime& runtime, Priority priority = Priority::none) {
        auto kept = state;
        if (kept->free > 0) {
            --kept->free;
        } else {
            auto [sender, receiver] = make_reply<bool>(runtime);
            kept->waiting.insert(priority == Priority::first ? kept->waiting.begin() : kept->waiting.end(),
                                 std::move(sender));
            co_await receiver.wait();
        }
        co_return std::shared_ptr<void>(nullptr, [kept](auto) { kept->pass_on(); });
    }

  private:
    struct State {
        int free;
        std::deque<ReplySender<bool>> waiting;

        void pass_on() {
            if (waiting.empty()) {
                ++free;
                return;
            }
            auto next = std::move(waiting.front());
            waiting.pop_front();
            next.send(true);
        }
    };
    std::shared_ptr<State> state;
};

}  // namespace kq
