/*
 * Sends connection requests by channel name and checks the answers, the events sent to the pages
 * and the registry of tabs. The fixture hooks the tab requests to the router and registry it
 * inherits, and the tests then open, mute, switch or close tabs. What a test did before decides
 * the later answers, so its steps cannot be reordered.
 */
#include "features/server/server_requests.h"

#include <gtest/gtest.h>

#include <thread>

#include "connection/notices.h"
#include "session/mute.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;

struct ServerRequests : testing::Test, TestProgram {
    ServerRequests() { add_tab_requests(router, registry); }
    std::vector<std::string> open_ids() {
        std::vector<std::string> ids;
        for (const auto& tab : registry.tabs) ids.push_back(tab->session.id);
        return ids;
    }
};

TEST_F(ServerRequests, WithoutATabTheAnswersAreNeutral) {
    EXPECT_EQ(ask("connection:list")->at("connections"), Json::array());
    EXPECT_EQ(ask("connection:get-state"), "disconnected");
    EXPECT_EQ(ask("connection:get-tree"), Json::array());
    EXPECT_EQ(ask("connection:get-server-info"), nullptr);
    EXPECT_EQ(ask("connection:disconnect"), "disconnected");
    EXPECT_EQ(ask("connection:set-active", {{"connectionId", "x"}}), fail("Verbindung nicht gefunden"));
    // Even the disconnect above must send no event, because no tab changed.
    EXPECT_TRUE(emitted.empty());
}

TEST_F(ServerRequests, ATabComesWithWhatTheMicrophoneDoesThere) {
    open_tab("silent");
    open_tab("heard");
    for (auto id : {"silent", "heard"}) {
        ask("connection:set-active", {{"connectionId", id}});
        const Json told = events_named("connection:on-connections-changed").back()["microphone"];
        // Tab "heard" was opened last and keeps the microphone in both rounds, so the flag is true
        // for "silent" and false for "heard". The std::string makes == compare the text; two plain
        // char pointers would be compared by address.
        EXPECT_EQ(told["micElsewhereActive"], id == std::string("silent"));
        EXPECT_EQ(told["microphoneConnectionId"], "heard");
    }
}

TEST_F(ServerRequests, TheMicrophoneOpensOnATabThatWasChosenSinceItClosed) {
    open_tab("front");
    auto heard = open_tab("heard");
    set_input_muted(registry, true);
    // The tabs are switched while the input is muted, and "front" comes last. Unmuting must pick
    // that one and not "heard", which was opened last.
    for (auto id : {"heard", "front"}) ask("connection:set-active", {{"connectionId", id}});
    open_microphone_again(registry);
    EXPECT_EQ(registry.transmit, "front");
}

TEST_F(ServerRequests, AnErrorKeepsItsTimeWhileItIsSentAgain) {
    auto tab = open_tab("a");
    auto error_time = [&](TabState state) {
        set_tab_state(*tab, state, {"ban expires in 600 seconds"});
        // The time of an error comes from the computer's clock and not from the test's simulated clock. So
        // the test really waits for a moment. Otherwise the next error could have the same time.
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return events_named("connection:on-state-changed").back()["errorTime"];
    };
    // The order counts: the first error sets the time, the connecting state repeats it, and the
    // second error gets a later one.
    auto first = error_time(TabState::error);
    EXPECT_EQ(error_time(TabState::connecting), first);
    EXPECT_GT(error_time(TabState::error), first);
}

TEST_F(ServerRequests, ClosingTheActiveTabGivesItsPlaceToTheLast) {
    for (auto id : {"a", "b", "c"}) open_tab(id);
    EXPECT_EQ(ask("connection:set-active", {{"connectionId", "b"}})->at("activeConnectionId"), "b");
    ask("connection:disconnect", {{"connectionId", "a"}});
    EXPECT_EQ(registry.active, "b");
    // The event tells pages only that tab "a" is disconnected, and nothing about other tabs.
    EXPECT_EQ(events_named("connection:on-state-changed").back(),
              (Json{{"connectionId", "a"}, {"state", "disconnected"}}));

    emitted.clear();
    // Without an id the request closes the active tab "b". Of "a", "b" and "c" just "c" is left,
    // so it becomes active and the first event is about it.
    ask("connection:disconnect");
    EXPECT_EQ(registry.active, "c");
    EXPECT_EQ(events_named("connection:on-state-changed").at(0)["connectionId"], "c");
    EXPECT_EQ(ask("connection:get-state", {{"connectionId", "b"}}), "disconnected");

    open_tab("d");
    ask("connection:disconnect-all");
    EXPECT_TRUE(registry.tabs.empty());
    EXPECT_EQ(registry.active, std::nullopt);
}

TEST_F(ServerRequests, KeepsTheQuitMessage) {
    EXPECT_EQ(ask("connection:get-quit-message"), "");
    EXPECT_EQ(ask("connection:set-quit-message", {{"message", "Bye"}}), nullptr);
    EXPECT_EQ(ask("connection:get-quit-message"), "Bye");
}

}  // namespace
}  // namespace kq
