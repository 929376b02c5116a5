#pragma once

#include <type_traits>

#include "runtime/semaphore.h"

namespace kq {

// Debouncing: several changes cause only one action. The action covers all changes before its beginning, and
// later changes cause another action. Two actions never run at the same time. Copies of this object share
// their state. Runtime thread only.
class Debouncer {
  public:
    // Runs the action soon, but never before this call has returned, and not before `earliest`. The action
    // can be a function or a task.
    template <class Action>
    void act(Runtime& runtime, Action action, Time earliest = {}) const {
        if (std::exchange(state->is_due, true)) return;
        runtime.spawn([&runtime, kept = state, action = std::move(action), earliest]() mutable -> Task<> {
            auto turn = co_await kept->turns.take(runtime);
            co_await runtime.sleep_until(earliest);
            kept->is_due = false;
            kept->last = runtime.now();
            if constexpr (std::is_void_v<std::invoke_result_t<Action&>>)
                action();
            else
                CO_TRY(co_await action());
            co_return Result<>();
        });
    }
    Time last() const { return state->last; }  // when the last action has begun

  private:
    struct State {
        Semaphore turns{1};
        bool is_due = false;
        Time last{};
    };
    std::shared_ptr<State> state = std::make_shared<State>();
};

}  // namespace kq
