#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "runtime/runtime.h"

namespace kq {

// For tests with sockets or threads, which cannot run in simulated time.
struct RealTimeTest : testing::Test {
    Runtime runtime;

    void run(std::function<Task<>()> course) {
        runtime.spawn([&]() -> Task<> {
            EXPECT_EQ(co_await course(), Result<>());
            runtime.stop();
            co_return Result<>();
        });
        runtime.run();
    }
    boost::asio::awaitable<void> until(std::function<bool()> condition) {
        auto end = runtime.now() + std::chrono::seconds(10);
        while (!condition() && runtime.now() < end) co_await runtime.sleep_for(std::chrono::milliseconds(5));
        EXPECT_TRUE(condition());
    }
};

}  // namespace kq
