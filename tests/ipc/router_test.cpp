/*
 * Drives the router through coroutines on a runtime with simulated timing. call() starts a request
 * and hands its answer to a callback; ask() builds on it and runs the runtime until it is idle, so
 * a test can compare the answer directly.
 */
#include "ipc/router.h"

#include <gtest/gtest.h>

#include "base/log.h"
#include "runtime/runtime.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

struct RouterTest : testing::Test {
    Runtime runtime{Runtime::Timing::simulated};
    Router router;

    void call(std::string channel, Json payload, std::string window,
              std::function<void(Result<Json>)> answered) {
        // The lambda captures nothing and takes what it needs as parameters. Parameters live in
        // the coroutine's frame, while captures would live in this temporary lambda and be gone
        // when the statement ends.
        runtime.spawn([](Router& router, std::string channel, Json payload, std::string window,
                         auto answered) -> Task<> {
            answered(co_await router.dispatch(std::move(channel), std::move(payload), std::move(window)));
            co_return Result<>();
        }(router, std::move(channel), std::move(payload), std::move(window), std::move(answered)));
    }
    Result<Json> ask(std::string channel, Json payload = nullptr, std::string window = "main") {
        // Remains if the runtime goes idle before the request has finished, so a lost answer shows
        // up as an error.
        Result<Json> answer = fail("no answer");
        call(std::move(channel), std::move(payload), std::move(window),
             [&](Result<Json> value) { answer = std::move(value); });
        runtime.run_until_idle();
        return answer;
    }
};

TEST_F(RouterTest, BindsEachRequestToItsConnection) {
    router.set_window_connection([](const std::string& window) { return window == "bound" ? "tab-7" : ""; });
    router.add("which", [](IpcRequest& request) -> Task<Json> { co_return request.connection_id; });
    EXPECT_EQ(ask("which", {{"connectionId", "tab-1"}}, "bound"), "tab-1");
    EXPECT_EQ(ask("which", {{"connectionId", ""}}, "bound"), "tab-7");
    // The number is not taken as an id, and "main" has no connection to fall back on.
    EXPECT_EQ(ask("which", {{"connectionId", 3}}, "main"), "");
    EXPECT_EQ(ask("which", Json::array({1}), "bound"), "tab-7");
}

TEST_F(RouterTest, UnknownChannelsAreLoggedOnceAndAnswered) {
    int lines = 0;
    set_log_sink([&](const LogRecord& record) { lines += record.message.contains("not implemented"); });
    for (int i = 0; i < 10; ++i) EXPECT_EQ(ask("thing:list-all"), Json::array());
    EXPECT_EQ(ask("thing:List"), nullptr);
    EXPECT_EQ(ask("voice:list-nothing"), nullptr);
    EXPECT_EQ(lines, 3);
    // The sink refers to the local `lines`, so it has to go before the test returns.
    set_log_sink({});
}

TEST_F(RouterTest, AWaitingRequestDelaysNoOther) {
    router.add("echo", [&](IpcRequest& request) -> Task<Json> {
        co_await runtime.sleep_for(milliseconds(request.integer("delay").value_or(0)));
        co_return Json{{"window", request.window}, {"delay", request.payload["delay"]}};
    });
    std::vector<int> order;
    // Request i sleeps 200 - i milliseconds, so the last one started answers first and `order`
    // runs from 199 down to 0.
    for (int i = 0; i < 200; ++i) {
        std::string window = "window-" + std::to_string(i % 3);
        call("echo", {{"delay", 200 - i}}, window, [&order, i, window](Result<Json> answer) {
            EXPECT_EQ(answer, (Json{{"window", window}, {"delay", 200 - i}}));
            order.push_back(i);
        });
    }
    runtime.run_until_idle();
    ASSERT_EQ(order.size(), 200u);
    EXPECT_TRUE(std::ranges::is_sorted(order, std::greater<>()));
}

}  // namespace
}  // namespace kq
