#pragma once

#include "runtime/runtime.h"

namespace kq {

// Runs the task, and passes its result to the callback `answer`. For functions that are no coroutines and
// cannot use `co_await`.
template <class T>
void run_with_callback(Runtime& runtime, Task<T> task, auto answer) {
    runtime.spawn([task = std::move(task), answer = std::move(answer)]() mutable -> Task<> {
        answer(co_await std::move(task));
        co_return Result<>();
    });
}

}  // namespace kq
