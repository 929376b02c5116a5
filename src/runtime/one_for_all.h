#pragma once

#include <type_traits>

#include "runtime/turns.h"

namespace kq {

// Debouncing: many changes cause one action. The action covers all changes that came before it began; later
// changes cause the next action. Two actions never run at the same time. Copies share their state. Runtime
// thread only.
class OneForAll {
  public:
    // Runs the action, a function or a task, after the current step and not before `earliest`.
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
    Time last() const { return state->last; }  // when the last action began

  private:
    struct State {
        Turns turns{1};
        bool is_due = false;
        Time last{};
    };
    std::shared_ptr<State> state = std::make_shared<State>();
};

}  // namespace kq
