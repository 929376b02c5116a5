#pragma once

#include <type_traits>

#include "runtime/turns.h"

namespace kq {

// Many changes, one action (debouncing): it answers all that came before it began, and what comes later
// brings the next one, never two at a time. Copies are the same. Runtime thread only.
class OneForAll {
  public:
    // After the current step and not before `earliest`. The action is a function or a task.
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
    Time last() const { return state->last; }  // when it began

  private:
    struct State {
        Turns turns{1};
        bool is_due = false;
        Time last{};
    };
    std::shared_ptr<State> state = std::make_shared<State>();
};

}  // namespace kq
