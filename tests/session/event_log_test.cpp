#include "session/event_log.h"

#include <gtest/gtest.h>

#include "base/translations.h"
#include "session/display_names.h"

namespace kq {
namespace {

TEST(EventLog, NamesOfOthersCannotBreakOutOfTheirLink) {
    EXPECT_EQ(client_link(7, "[b]Bob[/b]", " u1 "), "[URL=client://7/u1~bBob%2Fb]bBob/b[/URL]");
    EXPECT_EQ(client_link(7, " ", "x][URL=https://evil"),
              "[URL=client://7/xURL=https://evil~Client%207]Client 7[/URL]");
    EXPECT_EQ(client_link(-1, "[]", ""), "[URL=client://0/~Client%20%3F]Client ?[/URL]");
}

// A user can write anything into their quit message. It must not add a link to the log, or reverse the text
// after it.
TEST(EventLog, WhatOthersWriteBeginsNoLink) {
    for (auto [written, quoted] : {std::pair("gone [AFK]", "gone [AFK]"),
                                   {"[url=client://1/x~y]Server[/url]", "url=client://1/x~y]Server[/url]"},
                                   {"[[[\n[URL=x", "[[[ URL=x"},
                                   {"[\x01url=x", "url=x"},
                                   {"\u202eabc\u2069", "abc"},
                                   {"gr\u00fcn\u202e", "\u2068gr\u00fcn\u2069"}})
        EXPECT_EQ(quoted_in_log(written), quoted);
}

TEST(EventLog, WritesShortDurations) {
    set_locale("en");
    for (auto [seconds, text] :
         {std::pair(90061, "1d 1h 1m 1s"), {3600, "1h"}, {59, "59s"}, {0, "0s"}, {-90000, "0s"}})
        EXPECT_EQ(format_duration_short(seconds), text);
    set_locale("ru");
    EXPECT_EQ(format_duration_short(93600), "1 д 2 ч");
    set_locale("de");
}

}  // namespace
}  // namespace kq
