/*
 * Checks the event loop and the tools that tasks use to wait: timers, signals, queues, replies,
 * and work on other threads. Tasks are only spawned at first and make progress while the runtime
 * runs. With simulated time the clock jumps to the next timer, so hours pass at once and the order
 * of events can be tested exactly.
 */
#include "runtime/runtime.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "runtime/queue.h"
#include "runtime/reply.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

TEST(Runtime, SimulatedTimePassesOnlyWhenNothingIsLeftToDo) {
    Runtime runtime(Runtime::Timing::simulated);
    std::string course;
    auto start = runtime.now();
    auto sleeper = [&](char name, Clock::duration time) -> Task<> {
        co_await runtime.sleep_for(time);
        course += name;
        co_return Result<>();
    };
    runtime.spawn(sleeper('c', 3h));
    runtime.spawn(sleeper('a', 1s));
    runtime.spawn([&]() -> Task<> {
        // This work takes 20 ms of real time, and the simulated clock must not move on meanwhile.
        // So '0' comes before 'a', which is due after one simulated second.
        auto answer = CO_TRY(co_await runtime.on_pool([] {
            std::this_thread::sleep_for(20ms);
            return 42;
        }));
        EXPECT_EQ(answer, 42);
        course += '0';
        co_return Result<>();
    });
    runtime.run_for(2s);
    EXPECT_EQ(course, "0a");
    EXPECT_EQ(runtime.now() - start, 2s);
    // Jumps to the last timer, 3 hours after the start.
    runtime.run_until_idle();
    EXPECT_EQ(course, "0ac");
    EXPECT_EQ(runtime.now() - start, 3h);
}

TEST(Runtime, WhatLastsHasAThreadOfItsOwnAndHoldsUpNobody) {
    Runtime runtime;
    std::promise<void> end;
    std::shared_future<void> ended(end.get_future());
    int done = 0;
    for (int i = 0; i < 20; ++i)
        runtime.spawn([&]() -> Task<> {
            // All 20 block until the task below ends their wait. If they took up the pool, its 42
            // might not come and nobody would release them.
            CO_TRY(co_await runtime.on_thread([ended] { ended.wait(); }));
            if (++done == 20) runtime.stop();
            co_return Result<>();
        });
    runtime.spawn([&]() -> Task<> {
        EXPECT_EQ(co_await runtime.on_pool([] { return 42; }), 42);
        EXPECT_EQ(done, 0);
        end.set_value();
        co_return Result<>();
    });
    runtime.run();
    EXPECT_EQ(done, 20);
}

TEST(Runtime, ASignalInTheLastMomentOfAWaitIsNotLost) {
    Runtime runtime(Runtime::Timing::simulated);
    Signal signal(runtime);
    auto end = runtime.now() + 1s;
    bool heard = false;
    runtime.spawn([&]() -> Task<> {
        // The signal comes at the very moment when the wait below runs out, and it must win over
        // the timeout.
        co_await runtime.sleep_until(end);
        signal.notify();
        co_return Result<>();
    });
    runtime.spawn([&]() -> Task<> {
        heard = co_await signal.wait(end);
        co_return Result<>();
    });
    runtime.run_until_idle();
    EXPECT_TRUE(heard);
}

TEST(Runtime, QueueHandsItemsStraightToItsReader) {
    Queue<int> queue;
    std::vector<int> read;
    queue.push(1);
    // The item that was pushed before is delivered as well. The reader closes the queue at 3, in
    // the middle of a push, so 4 is refused.
    queue.set_reader([&](int item) {
        read.push_back(item);
        if (item == 3) queue.close();
    });
    queue.push(2);
    queue.push(3);
    EXPECT_FALSE(queue.push(4));
    EXPECT_EQ(read, (std::vector{1, 2, 3}));
}

TEST(Runtime, ReplyArrivesOrIsReportedAsDroppedOrLate) {
    Runtime runtime(Runtime::Timing::simulated);
    std::string course;
    auto wait = [&](ReplyReceiver<int> receiver) -> Task<> {
        auto answer = co_await receiver.wait(runtime.now() + 1s);
        course += answer ? std::to_string(*answer) : receiver.timed_out() ? "late" : "dropped";
        co_return Result<>();
    };
    for (int i = 0; i < 3; ++i) {
        auto [sender, receiver] = make_reply<int>(runtime);
        runtime.spawn(wait(std::move(receiver)));
        // Lets the task reach its wait, so that the reply is awaited when the sender acts.
        runtime.run_for(1ms);
        EXPECT_TRUE(sender.is_awaited());
        if (i == 0) sender.send(7);
        // An empty sender replaces the old one, which is destroyed without a reply. The third
        // round does nothing and runs into the timeout after 1 s.
        if (i == 1) sender = {};
        runtime.run_until_idle();
        EXPECT_FALSE(sender.is_awaited());
    }
    EXPECT_EQ(course, "7droppedlate");
}

// When the program ends, it destroys all tasks that are still waiting, and everything that they own.
TEST(Runtime, EndsWithTasksUnderWay) {
    auto kept = std::make_shared<int>(1);
    std::weak_ptr<int> watch = kept;
    {
        Runtime runtime(Runtime::Timing::simulated);
        auto [sender, receiver] = make_reply<int>(runtime);
        // The lambda captures nothing and takes parameters instead, because these live in the
        // coroutine itself. They are freed when the runtime destroys the waiting task, which the
        // weak pointer shows.
        runtime.spawn([](std::shared_ptr<int> owned, ReplyReceiver<int> answer) -> Task<> {
            co_await answer.wait();
            co_return Result<>();
        }(std::move(kept), std::move(receiver)));
        runtime.run_until_idle();
        EXPECT_FALSE(watch.expired());
    }
    EXPECT_TRUE(watch.expired());
}

TEST(Runtime, OtherThreadsPostInOrderAndThePoolAnswers) {
    Runtime runtime;
    std::vector<int> seen;
    std::jthread other([&] {
        for (int i = 0; i < 1000; ++i) runtime.post([&seen, i] { seen.push_back(i); });
        // Spawned after the 1000 posts from the same thread, so the stop at its end comes when
        // they have run.
        runtime.spawn([](Runtime& runtime) -> Task<> {
            // Number 0 brings back an error and the others their own value, so both ways out of
            // the pool are covered.
            for (int i = 0; i < 50; ++i)
                EXPECT_EQ(co_await runtime.on_pool(
                              [i]() -> Result<int> { return i ? Result<int>(i) : fail("none"); }),
                          i ? Result<int>(i) : fail("none"));
            co_await runtime.sleep_for(5ms);
            runtime.stop();
            co_return Result<>();
        }(runtime));
    });
    runtime.run();
    ASSERT_EQ(seen.size(), 1000u);
    EXPECT_TRUE(std::ranges::is_sorted(seen));
}

}  // namespace
}  // namespace kq
