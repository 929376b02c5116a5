#include "runtime/runtime.h"

#include <pthread.h>

#include <atomic>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <list>
#include <map>
#include <thread>

#include "base/log.h"

namespace kq {
namespace asio = boost::asio;

struct Runtime::State {
    explicit State(Timing timing)
        : simulated(timing == Timing::simulated),
          simulated_now(
              // simulated time, which tests use, begins at the start of a second
              std::chrono::ceil<std::chrono::seconds>(Clock::now())),
          alarm(io) {}

    using Resume = std::move_only_function<void(bool)>;

    // Suspended tasks by number. A `Signal` stores only the number of the task that waits for it. If it
    // stored the task itself, and the task owned the signal, both would keep each other alive for ever (a
    // reference cycle).
    struct Waiting {
        Resume resume;
        Time until;
    };

    std::map<std::uint64_t, Waiting> waiting;
    std::multimap<Time, std::uint64_t> deadlines;
    std::uint64_t last_number = 0;
    std::atomic<int> jobs_elsewhere{0};
    std::list<std::thread> threads;  // a thread for each call of `on_thread`
    bool simulated;
    Time simulated_now;
    Time alarm_at = Time::max();

    // Declare `io` after the members above. Members are destroyed in reverse order, and the destructor of
    // `io` destroys tasks that still use the other members.
    asio::io_context io{1};
    asio::executor_work_guard<asio::io_context::executor_type> work = asio::make_work_guard(io);
    asio::steady_timer alarm;
    asio::thread_pool pool{4};

    Time now() const { return simulated ? simulated_now : Clock::now(); }

    std::uint64_t suspend(Resume resume, Time until) {
        auto number = ++last_number;
        waiting.emplace(number, Waiting{std::move(resume), until});
        if (until != Time::max()) {
            deadlines.emplace(until, number);
            set_alarm();
        }
        return number;
    }

    // Continues the suspended task with this number. Returns false if it is no longer waiting.
    bool wake(std::uint64_t number, bool notified) {
        auto found = waiting.find(number);
        if (found == waiting.end()) return false;
        auto [first, last] = deadlines.equal_range(found->second.until);
        for (; first != last; ++first)
            if (first->second == number) {
                deadlines.erase(first);
                break;
            }
        asio::post(io, [resume = std::move(found->second.resume), notified]() mutable { resume(notified); });
        waiting.erase(found);
        return true;
    }

    void wake_due() {
        while (!deadlines.empty() && deadlines.begin()->first <= now())
            wake(deadlines.begin()->second, false);
    }

    void set_alarm() {
        if (simulated || deadlines.empty() || deadlines.begin()->first >= alarm_at) return;
        alarm_at = deadlines.begin()->first;
        alarm.expires_at(alarm_at);
        alarm.async_wait([this](const boost::system::error_code& error) {
            if (error) return;
            alarm_at = Time::max();
            wake_due();
            set_alarm();
        });
    }

    // For simulated time: does all work that is possible now, and sets the clock to the next timer. Repeats
    // this until no timer before `end` is left.
    void simulate(Time end) {
        for (;;) {
            while (io.poll() || jobs_elsewhere > 0)
                if (jobs_elsewhere > 0) io.run_one_for(milliseconds(1));
            if (deadlines.empty() || deadlines.begin()->first > end) return;
            simulated_now = std::max(simulated_now, deadlines.begin()->first);
            wake_due();
        }
    }
};

Runtime::Runtime(Timing timing) : state(std::make_unique<State>(timing)) {}

Runtime::~Runtime() {
    state->pool.join();
    for (std::thread& thread : state->threads) thread.join();
    // Destroy the tasks that are still suspended. The destructor of a task may wake another suspended task.
    // That does no harm: the other task does not continue, and is destroyed as well.
    while (!state->waiting.empty()) auto task = state->waiting.extract(state->waiting.begin());
}

void Runtime::run() {
    pthread_setname_np(pthread_self(), "kq-runtime");
    state->io.run();
}

void Runtime::stop() {
    state->io.stop();
}

void Runtime::run_until_idle() {
    state->simulate(Time::max());
}

void Runtime::run_for(Clock::duration duration) {
    auto end = state->simulated_now + duration;
    state->simulate(end);
    state->simulated_now = end;
}

Time Runtime::now() const {
    return state->now();
}

void Runtime::post(std::move_only_function<void()> work) {
    asio::post(state->io, [work = std::move(work)]() mutable { work(); });
}

void Runtime::spawn(Task<> task) {
    auto run = [](Task<> work) -> asio::awaitable<void> {
        if (auto result = co_await std::move(work); !result)
            log_warning("[main] background task ended: " + result.error().text);
    };
    asio::co_spawn(state->io, run(std::move(task)), [](std::exception_ptr exception) {
        if (exception) std::rethrow_exception(exception);
    });
}

asio::awaitable<void> Runtime::sleep_until(Time time) {
    Signal never(*this);
    co_await never.wait(time);
}

asio::io_context& Runtime::io() {
    return state->io;
}

void Runtime::run_elsewhere(Elsewhere place, std::move_only_function<void()> work,
                            std::move_only_function<void()> done) {
    ++state->jobs_elsewhere;
    auto thread = state->threads.end();
    if (place == Elsewhere::own_thread) thread = state->threads.emplace(thread);
    auto run = [this, thread, work = std::move(work), done = std::move(done)]() mutable {
        work();
        work = nullptr;
        asio::post(state->io, [this, thread, done = std::move(done)]() mutable {
            if (thread != state->threads.end()) {
                thread->join();
                state->threads.erase(thread);
            }
            --state->jobs_elsewhere;
            done();
        });
    };
    if (place == Elsewhere::own_thread)
        *thread = std::thread([run = std::move(run)]() mutable {
            pthread_setname_np(pthread_self(), "kq-long-work");
            run();
        });
    else
        asio::post(state->pool, std::move(run));
}

asio::awaitable<bool> Signal::wait(Time until) {
    if (std::exchange(notified, false)) co_return true;
    auto suspend = [this, until](auto handler) {
        waiting = runtime.state->suspend(
            [handler = std::move(handler)](bool result) mutable { std::move(handler)(result); }, until);
    };
    bool result = co_await asio::async_initiate<const asio::use_awaitable_t<>, void(bool)>(
        suspend, asio::use_awaitable);
    waiting = 0;
    if (!result) co_return std::exchange(notified, false);
    co_return true;
}

void Signal::notify() {
    if (!waiting || !runtime.state->wake(std::exchange(waiting, 0), true)) notified = true;
}

}  // namespace kq
