#pragma once

#include <memory>
#include <optional>

#include "runtime/runtime.h"

namespace kq {

// Runs `function` as a task on the thread of the runtime `there`. The caller is a task on the thread of the
// runtime `here`, and waits for the result. `function` must not use data of the caller's thread, and its
// result must not refer to data of the other thread. `here` must live longer than the task.
template <class Function>
auto run_on(Runtime& there, Runtime& here, Function function) -> std::invoke_result_t<Function&> {
    using Outcome = typename std::invoke_result_t<Function&>::value_type;
    struct Job {
        explicit Job(Runtime& runtime) : done(runtime) {}
        Signal done;
        std::optional<Outcome> outcome;
    };
    auto job = std::make_shared<Job>(here);
    there.post([&there, &here, job, function = std::move(function)]() mutable {
        there.spawn([&here, job = std::move(job), function = std::move(function)]() mutable -> Task<> {
            auto outcome = co_await function();
            here.post([job = std::move(job), outcome = std::move(outcome)]() mutable {
                job->outcome = std::move(outcome);
                job->done.notify();
            });
            co_return Result<>();
        });
    });
    co_await job->done.wait();
    co_return std::move(*job->outcome);
}

}  // namespace kq
