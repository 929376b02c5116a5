#pragma once

#include "runtime/runtime.h"

namespace kq {

// Runs a task to its end in simulated time and returns its result.
template <class T>
Result<T> result_of(Runtime& runtime, Task<T> task) {
    Result<T> answer = fail("no answer");
    runtime.spawn([&]() -> Task<> {
        answer = co_await std::move(task);
        co_return Result<>();
    });
    runtime.run_until_idle();
    return answer;
}

}  // namespace kq
