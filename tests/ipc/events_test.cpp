/*
 * Checks that events emitted before a listener connects are kept and then delivered in order, and
 * that those from several threads at once all arrive.
 */
#include "ipc/events.h"

#include <gtest/gtest.h>

#include <thread>

namespace kq {
namespace {

TEST(Events, EarlyOnesWaitForThePagesAndKeepTheirOrder) {
    Events events;
    emit_event(events, "first", 1);
    std::vector<std::string> seen;
    events.connect([&](IpcEvent event) { seen.push_back(event.channel + json_text(event.args)); });
    events.emit({"second"});
    EXPECT_EQ(seen, (std::vector<std::string>{"first[1]", "second[]"}));

    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int n = 0; n < 100; ++n) emit_event(events, "thread", n);
        });
    // Clearing joins the threads, so the count is final: 2 + 4 * 100.
    threads.clear();
    EXPECT_EQ(seen.size(), 402u);
}

}  // namespace
}  // namespace kq
