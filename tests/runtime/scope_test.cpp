/*
 * Checks how work is tied to a lifetime that can end: cleanup functions, linked scopes, work on
 * another thread and followers of changes. Each case records what ran and compares the record at
 * the end, so both the order and the number of calls count.
 */
#include "runtime/scope.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "runtime/changes.h"
#include "runtime/runtime.h"

namespace kq {
namespace {

TEST(Scope, EndsItsWorkOnceAndTheNewestFirst) {
    std::string course;
    auto note = [&](char name) { return [&course, name] { course += name; }; };
    Scope scope;
    scope.at_end(note('a'));
    auto done_already = scope.at_end(note('b'));
    scope.at_end([&] {
        course += 'c';
        scope.end();              // the scope is already ending; this runs all remaining functions now
        scope.at_end(note('d'));  // the scope has ended, so this runs at once
        done_already.withdraw();  // no effect, since the function has already run
    });
    // Withdrawing works as long as the function has not run. Otherwise 'e' would come first, as
    // the newest.
    scope.at_end(note('e')).withdraw();
    auto token = scope.token();
    scope.end();
    EXPECT_EQ(course, "cbad");
    EXPECT_TRUE(token.stop_requested());
}

TEST(Scope, WhatBelongsToSeveralEndsWithTheFirstOfThem) {
    for (bool tab_first : {true, false}) {
        int ended = 0;
        Scope tab, window, capture;
        capture.end_with(tab);
        capture.end_with(window);
        capture.at_end([&] { ++ended; });
        (tab_first ? tab : window).end();
        EXPECT_EQ(ended, 1);
        (tab_first ? window : tab).end();
        EXPECT_EQ(ended, 1);
        // By now `tab` has ended in both rounds, so linking `late` to it ends `late` at once.
        Scope late;
        late.end_with(tab);
        EXPECT_TRUE(late.has_ended());
    }
}

TEST(Scope, AThreadHearsThatItIsNoLongerWanted) {
    Runtime runtime;
    Scope scope;
    runtime.spawn([&]() -> Task<> {
        // The result still arrives after the scope has ended: the loop sees the stop request, and
        // the thread returns 7.
        auto last = co_await runtime.on_thread(scope, [](std::stop_token stop) {
            while (!stop.stop_requested()) std::this_thread::yield();
            return 7;
        });
        EXPECT_EQ(last, 7);
        runtime.stop();
        co_return Result<>();
    });
    runtime.post([&] { scope.end(); });
    runtime.run();
}

TEST(Changes, AreToldToThoseWhoStillFollow) {
    std::string heard;
    Changes changes;
    Scope all, own;
    changes.follow(own, [&] { heard += 'a'; });
    changes.follow(all, [&] {
        heard += 'b';
        // In the first round this drops 'c' before its turn, so it is not heard. `own` has ended
        // by the next line, so 'd' is not heard either.
        own.end();
        changes.follow(own, [&] { heard += 'd'; });
    });
    changes.follow(own, [&] { heard += 'c'; });
    changes.tell();
    changes.tell();
    EXPECT_EQ(heard, "abb");
}

}  // namespace
}  // namespace kq
