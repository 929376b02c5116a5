#pragma once

#include "runtime/runtime.h"

namespace kq {

// For who asks from outside the runtime's tasks: `answer` gets the task's result.
template <class T>
void answer_later(Runtime& runtime, Task<T> task, auto answer) {
    runtime.spawn([task = std::move(task), answer = std::move(answer)]() mutable -> Task<> {
        answer(co_await std::move(task));
        co_return Result<>();
    });
}

}  // namespace kq
