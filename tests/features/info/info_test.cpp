/*
 * Checks what the info panel is told and what it asks the server. Tests select a node, let the
 * session hear notices in the server's own format, and then compare the events sent to pages or
 * the commands sent to the server. The selected node decides which notices matter. Answers of the
 * server are prepared with answer() before the runtime runs.
 */
#include "features/info/info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/in_the_lobby.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The base class is built first, so registry and router exist when info and the requests are set
// up.
struct InfoTest : InTheLobby {
    const Info info{registry, "https://forum.example.org"};
    InfoTest() { add_info_requests(router, info); }
};

TEST_F(InfoTest, ThePanelFollowsTheSelectedNodeOnly) {
    // Returns only the events caused by this notice: channels as "topic count", then people by
    // nickname. Channel events come first, whatever the order in which they were sent.
    auto after = [&](std::string_view news) {
        emitted.clear();
        hear(news);
        std::vector<std::string> seen;
        for (auto& event : events_named("connection:on-channel-info-changed"))
            seen.push_back(event["channelInfo"]["topic"].get<std::string>() + " " +
                           event["channelInfo"]["currentClients"].dump());
        for (auto& event : events_named("connection:on-user-info-changed"))
            seen.push_back(event["userInfo"]["nickname"]);
        return seen;
    };
    EXPECT_EQ(ask("connection:select-node", {{"nodeId", "ch-1"}}), "ch-1");
    // no event, since the channel already has this name
    EXPECT_THAT(after("notifychanneledited cid=1 channel_name=Lobby"), IsEmpty());
    EXPECT_THAT(after("notifychanneledited cid=1 channel_topic=Tea"), ElementsAre("Tea 2"));
    EXPECT_THAT(after("notifychanneledited cid=2 channel_topic=Tea"), IsEmpty());
    // Client 2 leaves the selected channel, so its count drops from 2 to 1, although the notice
    // does not name channel 1.
    EXPECT_THAT(after("notifyclientmoved clid=2 ctid=2 reasonid=0"), ElementsAre("Tea 1"));
    // The node may also be given as a bare string.
    ask("connection:select-node", "u-2");
    EXPECT_THAT(after("notifyclientupdated clid=1 client_nickname=Anna"), IsEmpty());
    // Two changes to the same client in one notice lead to one event with the final name.
    EXPECT_THAT(after("notifyclientupdated clid=2 client_nickname=Bo|clid=2 client_nickname=Rob"),
                ElementsAre("Rob"));
    // After a new login, the id "u-2" may belong to another person. So pages get no event about this client.
    hear("initserver virtualserver_name=Home aclid=1");
    EXPECT_THAT(after("notifyclientupdated clid=2 client_nickname=Bob"), IsEmpty());
}

TEST_F(InfoTest, ADescriptionThatHasChangedIsReadAgainWhileItIsInSight) {
    ask("connection:select-node", {{"nodeId", "ch-2"}});
    answer({{"channelgetdescription", row({{"channel_description", "New"}})}});
    // Five notices in a row lead to one reading. Channel 1 is named too, but it is not selected,
    // so nothing is asked about it.
    for (int i = 0; i < 5; ++i) hear("notifychanneldescriptionchanged cid=1|cid=2");
    runtime.run_for(seconds(1));
    EXPECT_EQ(events_named("connection:on-channel-info-changed").back()["channelInfo"]["description"], "New");
    EXPECT_THAT(commands, ElementsAre("channelgetdescription cid=2", "channelinfo cid=2"));
}

TEST_F(InfoTest, ConnectionFiguresAreAskedForOnceForAll) {
    answer({{"getconnectioninfo", row({{"connection_ping", "42"}})},
            {"serverrequestconnectioninfo",
             row({{"connection_ping", "7"}, {"connection_packetloss_total", "0.5"}})}});
    std::vector<Json> pings;
    // The five requests overlap and share one command. The order in which they finish doesn't
    // matter, as all get the same figure.
    for (int i = 0; i < 5; ++i)
        runtime.spawn([&]() -> Task<> {
            pings.push_back(CO_TRY(co_await router.dispatch("connection:get-client-connection-info",
                                                            {{"clientId", 2}}, "main"))["pingMs"]);
            co_return Result<>();
        });
    runtime.run_for(seconds(1));
    EXPECT_THAT(pings, ElementsAre(42, 42, 42, 42, 42));
    EXPECT_THAT(commands, ElementsAre("getconnectioninfo clid=2"));

    answer({{"getconnectioninfo", refusal(2568)}});
    runtime.run_for(seconds(3));
    // When the server refuses, the last known figures of client 2 are still given. Nothing is
    // known about client 9, so the answer is null.
    EXPECT_EQ(ask("connection:get-client-connection-info", {{"clientId", 2}})->at("pingMs"), 42);
    EXPECT_EQ(ask("connection:get-client-connection-info", {{"clientId", 9}}), nullptr);
    EXPECT_FALSE(ask("connection:get-server-connection-info")->is_null());
}

TEST_F(InfoTest, ConnectionFiguresFollowAPersonToANewClientId) {
    for (auto [clid, unique_id] : {std::pair("2", "eve"), {"5", "bob"}})
        tab->session.clients.merge({{"clid", clid}, {"client_unique_identifier", unique_id}});
    auto figures_of = [&](const char* unique_id) {
        // Each call names client 2. The unique id decides: "bob" is found under 5, and someone who
        // is no longer there gives null instead of the figures of client 2.
        return *ask("connection:get-client-connection-info", {{"clientId", 2}, {"uniqueId", unique_id}});
    };
    answer({{"getconnectioninfo", row({{"connection_ping", "42"}})}});
    EXPECT_EQ(figures_of("bob")["clientId"], 5);
    EXPECT_EQ(figures_of("eve")["clientId"], 2);
    EXPECT_EQ(figures_of("who has left"), nullptr);
}

}  // namespace
}  // namespace kq
