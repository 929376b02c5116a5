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

// The thread that owns all application state, and the pool for work that blocks.
//
// Everything that runs here runs alone: between two waits a task cannot be interrupted, so state needs no
// lock. Other threads reach the state through post(). A task never blocks: files, look-ups and long
// calculations go to on_pool().
//
// With simulated time (tests) the clock stands still while there is work and jumps to the next timer when
// there is none: an hour passes in milliseconds and every run takes the same course.
class Runtime {
  public:
    enum class Timing { real, simulated };
    explicit Runtime(Timing timing = Timing::real);
    ~Runtime();
    Runtime(const Runtime&) = delete;

    void run();                              // on the calling thread, until stop()
    void stop();                             // any thread
    void run_until_idle();                   // simulated time: until no work and no timer is left
    void run_for(Clock::duration duration);  // simulated time

    Time now() const;

    void post(std::move_only_function<void()> work);  // any thread; runs soon, in order
    // Starts a task for which nobody waits; its error is logged. Any thread. On the runtime thread the task
    // begins within this call.
    void spawn(Task<> task);
    // Starts a lambda as a task and keeps its captures as long as the task runs. (With `spawn(lambda())` they
    // would be gone at the first wait.)
    template <std::invocable Function>
    void spawn(Function function) {
        spawn([](Function kept) -> Task<> { co_return co_await kept(); }(std::move(function)));
    }
    boost::asio::awaitable<void> sleep_until(Time time);
    boost::asio::awaitable<void> sleep_for(Clock::duration duration) { return sleep_until(now() + duration); }

    // Runs a function that may block, on a thread of the pool, and gives its result to the task that waits
    // for it. The function may return a value or a `Result`; it must not touch application state.
    template <class Function>
    auto on_pool(Function function) {
        return elsewhere(Elsewhere::pool, std::move(function));
    }
    // Like `on_pool`, but on a thread of its own, for work that takes long: the transfer of a large file.
    template <class Function>
    auto on_thread(Function function) {
        return elsewhere(Elsewhere::own_thread, std::move(function));
    }
    // Also tells the function when the scope ends: on_thread(tab->scope, [](std::stop_token stop) { ... })
    template <class Function>
    auto on_thread(const Scope& owner, Function function) {
        return on_thread([stop = owner.token(), function = std::move(function)]() mutable {
            return function(std::move(stop));
        });
    }

    Scope scope;  // ends with the program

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

// One task waits here until notify() is called or the time is up. A notify() while nobody waits is kept for
// the next wait. Runtime thread only.
class Signal {
  public:
    explicit Signal(Runtime& runtime) : runtime(runtime) {}
    Signal(const Signal&) = delete;

    boost::asio::awaitable<bool> wait(Time until = Time::max());  // false when the time was up first
    void notify();

  private:
    Runtime& runtime;
    std::uint64_t waiting = 0;  // the suspended task, 0 = none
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
