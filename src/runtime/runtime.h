#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>

#include "runtime/scope.h"
#include "runtime/task.h"

namespace boost::asio {
class io_context;
}

namespace kq {

using Clock = std::chrono::steady_clock;
using Time = Clock::time_point;
using std::chrono::milliseconds;
using std::chrono::seconds;

// The thread that owns all of the application's state, and a thread pool for work that blocks.
//
// Only one task runs at a time, and it is only interrupted where it waits. So the state needs no lock. Other
// threads use post() to access the state. A task must never block: use on_pool() for files, look-ups and long
// calculations.
//
// Tests use simulated time. The clock stops while there is work, and jumps to the next timer if there is
// none. So an hour passes in milliseconds, and each run of a test is the same.
class Runtime {
  public:
    enum class Timing { real, simulated };
    explicit Runtime(Timing timing = Timing::real);
    ~Runtime();
    Runtime(const Runtime&) = delete;

    void run();                              // runs on the calling thread until stop() is called
    void stop();                             // thread-safe
    void run_until_idle();                   // only for simulated time: until no work and no timer is left
    void run_for(Clock::duration duration);  // only for simulated time

    Time now() const;

    void post(std::move_only_function<void()> work);  // thread-safe; runs the functions soon, in their order
    // Starts a task without waiting for it. If it fails, the error is logged. Thread-safe. On the runtime
    // thread, the task begins before this call returns.
    void spawn(Task<> task);
    // Starts a lambda as a task, and stores the lambda's captures until the task ends. Do not write
    // `spawn(lambda())`: the captures would be destroyed when the task waits for the first time.
    template <std::invocable Function>
    void spawn(Function function) {
        spawn([](Function kept) -> Task<> { co_return co_await kept(); }(std::move(function)));
    }
    boost::asio::awaitable<void> sleep_until(Time time);
    boost::asio::awaitable<void> sleep_for(Clock::duration duration) { return sleep_until(now() + duration); }

    // Runs a function that may block on the thread pool, and returns its result to the waiting task. The
    // function can return a value or a `Result`. It must not use the application's state.
    template <class Function>
    auto on_pool(Function function) {
        return elsewhere(Elsewhere::pool, std::move(function));
    }
    // Like `on_pool`, but in a separate thread. For work that takes long, like the transfer of a large file.
    template <class Function>
    auto on_thread(Function function) {
        return elsewhere(Elsewhere::own_thread, std::move(function));
    }
    // Runs `function` in a separate thread. The function gets a stop token, which tells it to stop when the
    // scope `owner` ends:
    // on_thread(tab->scope, [](std::stop_token stop) { ... })
    template <class Function>
    auto on_thread(const Scope& owner, Function function) {
        return on_thread([stop = owner.token(), function = std::move(function)]() mutable {
            return function(std::move(stop));
        });
    }

    Scope scope;  // ends when the program ends

    boost::asio::io_context& io();  // for the sockets in runtime/

  private:
    friend class Signal;
    struct State;
    enum class Elsewhere { pool, own_thread };
    void run_elsewhere(Elsewhere place, std::move_only_function<void()> work,
                       std::move_only_function<void()> done);
    template <class Function>
    auto elsewhere(Elsewhere place, Function function);
    std::unique_ptr<State> state;
};

// With `wait`, a task sleeps until another task calls `notify`, or until a timeout. If `notify` is called
// while no task is waiting, the next `wait` returns at once. Only one task can wait at a time. Runtime thread
// only.
class Signal {
  public:
    explicit Signal(Runtime& runtime) : runtime(runtime) {}
    Signal(const Signal&) = delete;

    boost::asio::awaitable<bool> wait(Time until = Time::max());  // returns false after a timeout
    void notify();

  private:
    Runtime& runtime;
    std::uint64_t waiting = 0;  // number of the waiting task; 0 = none
    bool notified = false;
};

template <class T>
struct ResultOf {
    using type = Result<T>;
};
template <class T>
struct ResultOf<Result<T>> {
    using type = Result<T>;
};

template <class Function>
auto Runtime::elsewhere(Elsewhere place, Function function) {
    using Outcome = typename ResultOf<std::invoke_result_t<Function&>>::type;
    return [](Runtime& runtime, Elsewhere where, Function work) -> boost::asio::awaitable<Outcome> {
        struct Job {
            Job(Runtime& runtime, Function work) : work(std::move(work)), done(runtime) {}
            Function work;
            Signal done;
            std::optional<Outcome> outcome;
        };
        auto job = std::make_shared<Job>(runtime, std::move(work));
        runtime.run_elsewhere(
            where,
            [job] {
                if constexpr (std::is_void_v<std::invoke_result_t<Function&>>) {
                    job->work();
                    job->outcome.emplace();
                } else {
                    job->outcome.emplace(job->work());
                }
            },
            [job] { job->done.notify(); });
        co_await job->done.wait();
        co_return std::move(*job->outcome);
    }(*this, place, std::move(function));
}

}  // namespace kq
