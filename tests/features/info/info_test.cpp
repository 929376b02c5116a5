#include "features/info/info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "session/notifications.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Ann (1) and Bob (2) sit in Lobby (1); Rooms (2) lies below it.
struct InfoTest : testing::Test, TestProgram {
    const Info info{registry, "https://forum.example.org"};
    std::shared_ptr<Tab> tab;

    InfoTest() {
        add_info_requests(router, info);
        tab = open_tab("a");
        auto& session = tab->session;
        session.channels.merge(
            {{"cid", "1"}, {"pid", "0"}, {"channel_order", "0"}, {"channel_name", "Lobby"}});
        session.channels.merge(
            {{"cid", "2"}, {"pid", "0"}, {"channel_order", "1"}, {"channel_name", "Rooms"}});
        session.clients.merge({{"clid", "1"}, {"cid", "1"}, {"client_nickname", "Ann"}});
        session.clients.merge({{"clid", "2"}, {"cid", "1"}, {"client_nickname", "Bob"}});
    }
    void hear(std::string_view text) {
        for (const Command& command : parse_commands(text)) handle_notification(*tab, command);
        runtime.run_for(milliseconds(0));
    }
    // Answers from a table of command names; the rest succeeds without rows.
    void answer(std::map<std::string, CommandReply> replies) {
        server = [replies](const Request& request) -> CommandReply {
            auto reply = replies.find(request.command);
            return reply == replies.end() ? std::vector<PropertyMap>() : reply->second;
        };
    }
    static CommandReply row(PropertyMap properties) { return std::vector{std::move(properties)}; }
    static CommandReply refusal(std::int64_t code, std::string text = "no") {
        return std::unexpected(Error{std::move(text), code});
    }
};

TEST_F(InfoTest, RequestsBecomeCommands) {
    struct Case {
        const char* channel;
        Json payload;
        std::vector<std::string> commands;
    };
    const Case cases[] = {
        {"connection:edit-server",
         {{"virtualserver_name", "Home"}, {"virtualserver_password", "a b"}},
         {"serveredit virtualserver_name=Home virtualserver_password=a\\sb"}},
        {"connection:edit-channel",
         {{"channelId", "ch-2"}, {"topic", "Tea"}, {"neededPowers", {{"join", 25}, {"view", "5"}}}},
         {"channeledit cid=2 channel_topic=Tea",
          "channeladdperm cid=2 permsid=i_channel_needed_join_power permvalue=25 permnegated=0 permskip=0"}},
        {"connection:edit-channel", {{"channelId", "ch-2"}}, {}},
        {"connection:move-channel", {{"channelId", "ch-2"}}, {"channelmove cid=2 cpid=0 order=0"}},
        {"connection:move-channels",
         {{"channelIds", {"ch-2"}}, {"targetChannelId", "ch-1"}, {"mode", "into"}},
         {"channelmove cid=2 cpid=1 order=0"}},
        {"connection:subscribe-channel",
         {{"channelId", "ch-2"}, {"subscribe", true}},
         {"channelsubscribe cid=2"}},
        {"connection:subscribe-all-channels", Json::object(), {"channelunsubscribeall"}},
        {"connection:set-client-talker",
         {{"clientId", " 2 "}, {"enabled", true}},
         {"clientedit clid=2 client_is_talker=1"}},
        {"connection:request-talk-power", Json::object(), {"clientupdate client_talk_request=1"}},
        {"connection:request-talk-power",
         {{"message", " please "}},
         {"clientupdate client_talk_request=1 client_talk_request_msg=please"}},
        {"connection:request-talk-power",
         {{"enabled", false}, {"message", "please"}},
         {"clientupdate client_talk_request=0"}},
        {"connection:set-own-channel-commander",
         {{"enabled", true}},
         {"clientupdate client_is_channel_commander=1"}},
        {"connection:edit-client-description",
         {{"clientId", 2}, {"description", "Hi"}},
         {"clientedit clid=2 client_description=Hi"}},
        {"connection:set-client-channel-group",
         {{"channelId", "ch-2"}, {"clientDatabaseId", 9}, {"channelGroupId", 5}},
         {"setclientchannelgroup cldbid=9 cgid=5 cid=2"}},
    };
    for (const auto& [channel, payload, expected] : cases) {
        commands.clear();
        EXPECT_EQ(ask(channel, payload), nullptr) << channel;
        EXPECT_EQ(commands, expected) << channel;
    }
    EXPECT_EQ(tab->session.server_name, "Home");
    EXPECT_EQ(ask("connection:get-channel-info", "ch-2")->at("topic"), "Tea");

    tab->session.state = TabState::reconnecting;
    commands.clear();
    for (const auto& [channel, payload, expected] : cases)
        if (!expected.empty())
            EXPECT_EQ(ask(channel, payload), fail("Nicht mit einem Server verbunden")) << channel;
    EXPECT_THAT(commands, IsEmpty());
}

TEST_F(InfoTest, ThePanelFollowsTheSelectedNodeOnly) {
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
    EXPECT_THAT(after("notifychanneledited cid=1 channel_name=Lobby"), IsEmpty());  // nothing new
    EXPECT_THAT(after("notifychanneledited cid=1 channel_topic=Tea"), ElementsAre("Tea 2"));
    EXPECT_THAT(after("notifychanneledited cid=2 channel_topic=Tea"), IsEmpty());
    EXPECT_THAT(after("notifyclientmoved clid=2 ctid=2 reasonid=0"), ElementsAre("Tea 1"));
    ask("connection:select-node", "u-2");
    EXPECT_THAT(after("notifyclientupdated clid=1 client_nickname=Anna"), IsEmpty());
    EXPECT_THAT(after("notifyclientupdated clid=2 client_nickname=Bo|clid=2 client_nickname=Rob"),
                ElementsAre("Rob"));
    hear("initserver virtualserver_name=Home aclid=1");  // a new login: "u-2" may be somebody else
    EXPECT_THAT(after("notifyclientupdated clid=2 client_nickname=Bob"), IsEmpty());
}

TEST_F(InfoTest, AServerThatCannotBeReadHasNoForm) {
    answer({{"servergetvariables", refusal(2568)}});
    EXPECT_EQ(ask("connection:get-editable-server-properties").error().server_code, 2568);
    answer({{"servergetvariables", row({{"virtualserver_antiflood_points_tick_reduce", "7"}})}});
    EXPECT_EQ(
        ask("connection:get-editable-server-properties")->at("virtualserver_antiflood_points_tick_reduce"),
        7);
    commands.clear();
    hear("notifyserveredited virtualserver_maxclients=9 virtualserver_password=secret");
    auto form = ask("connection:get-editable-server-properties");
    EXPECT_EQ(form->at("virtualserver_maxclients"), 9);
    EXPECT_EQ(form->at("virtualserver_flag_password"), true);
    EXPECT_THAT(commands, IsEmpty());
    answer({{"serveredit", refusal(2568, "no right")}});
    EXPECT_EQ(ask("connection:edit-server", {{"virtualserver_name", "X"}}).error().text,
              "Serveredit fehlgeschlagen: no right");
}

TEST_F(InfoTest, AFormNeverShowsNeededPowersThatWereNotRead) {
    auto powers = [&] {
        return ask("connection:get-channel-edit-details", {{"channelId", "ch-2"}, {"refresh", true}})
            ->at("neededPowers");
    };
    answer({{"channelpermlist", refusal(2568)}});
    EXPECT_EQ(powers(), nullptr);
    answer({{"channelpermlist", row({{"permsid", "i_channel_needed_join_power"}, {"permvalue", "5"}})}});
    EXPECT_EQ(powers()["join"], 5);
    answer({{"channelpermlist", refusal(2568)}});
    EXPECT_EQ(powers()["join"], 5);
    answer({{"channelpermlist", refusal(1281, "empty")}});
    EXPECT_EQ(powers()["join"], 0);

    answer({{"channeladdperm", refusal(2568, "no right")}});
    EXPECT_EQ(
        ask("connection:edit-channel", {{"channelId", "ch-2"}, {"neededPowers", {{"join", 1}, {"view", 2}}}}),
        fail("Channel gespeichert, aber Needed Powers unvollständig:\n"
             "i_channel_needed_join_power: no right\ni_channel_needed_view_power: no right"));
    EXPECT_EQ(ask("connection:get-channel-edit-details", {{"channelId", "ch-2"}})->at("neededPowers")["join"],
              0);
}

TEST_F(InfoTest, AFormTellsADescriptionThatMayNotBeReadFromAnEmptyOne) {
    auto description = [&] { return ask("connection:get-channel-edit-details", "ch-2")->at("description"); };
    answer({{"channelgetdescription", refusal(0, "silence")}, {"channelinfo", refusal(0, "silence")}});
    EXPECT_EQ(ask("connection:get-channel-edit-details", "ch-2"), fail("silence"));
    answer({{"channelgetdescription", row({{"channel_description", "Long"}})}});
    EXPECT_EQ(description(), "Long");
    answer({{"channelgetdescription", row({{"cid", "2"}})}});
    EXPECT_EQ(description(), "Long") << "an answer without it says nothing of it";
    answer({{"channelgetdescription", refusal(2568)}});
    EXPECT_EQ(description(), nullptr);
    EXPECT_EQ(ask("connection:get-channel-info", "ch-2")->at("description"), "");
    answer({{"channelgetdescription", row({{"cid", "2"}})}});
    EXPECT_EQ(description(), "");
    answer(
        {{"channelgetdescription", row({{"channel_description", "Long"}})}, {"channelinfo", refusal(2568)}});
    EXPECT_EQ(description(), "Long") << "one of the two answers will do";
    answer({});
    EXPECT_EQ(description(), "Long") << "no answer is not an empty description";
}

TEST_F(InfoTest, ADescriptionThatHasChangedIsReadAgainWhileItIsInSight) {
    ask("connection:select-node", {{"nodeId", "ch-2"}});
    answer({{"channelgetdescription", row({{"channel_description", "New"}})}});
    for (int i = 0; i < 5; ++i) hear("notifychanneldescriptionchanged cid=1|cid=2");
    runtime.run_for(seconds(1));
    EXPECT_EQ(events_named("connection:on-channel-info-changed").back()["channelInfo"]["description"], "New");
    EXPECT_THAT(commands, ElementsAre("channelgetdescription cid=2", "channelinfo cid=2"));
}

TEST_F(InfoTest, ReadsAChannelAnewAndKeepsItWhenTheServerRefuses) {
    answer({{"channelinfo", row({{"channel_topic", "Tea"}, {"channel_order", "9"}})},
            {"channelgetdescription", row({{"channel_description", "Long"}})}});
    auto view = ask("connection:refresh-channel-info", "ch-2");
    EXPECT_EQ(view->at("topic"), "Tea");
    EXPECT_EQ(view->at("description"), "Long");
    EXPECT_EQ(prop_text(*tab->session.channels.find(2), "channel_order"), "1");
    answer({{"channelinfo", refusal(2568)}});
    EXPECT_EQ(ask("connection:get-channel-edit-details", "ch-2")->at("topic"), "Tea");
    EXPECT_EQ(ask("connection:get-channel-edit-details", "ch-9").error().server_code, 2568);
    answer({{"channeledit", refusal(1283)}});  // nothing to change is no failure
    EXPECT_EQ(ask("connection:edit-channel", {{"channelId", "ch-2"}, {"topic", "Milk"}}), nullptr);
}

TEST_F(InfoTest, RefreshesAPersonAsFarAsTheServerTells) {
    answer({{"clientinfo",
             row({{"clid", "2"}, {"cid", "9"}, {"client_version", "1.2"}, {"client_badges", "fnm=1"}})},
            {"getconnectioninfo", row({{"clid", "2"}, {"connection_ping", "0.4"}})}});
    auto view = ask("connection:refresh-user-info", {{"userId", "u-2"}});
    EXPECT_EQ(view->at("version"), "1.2");
    EXPECT_EQ(view->at("channelName"), "Lobby");
    EXPECT_EQ(view->at("ping"), 0);
    EXPECT_EQ(view->at("badges").size(), 1u);
    answer({{"clientinfo", refusal(512)}, {"getconnectioninfo", refusal(512)}});
    EXPECT_EQ(ask("connection:refresh-user-info", "u-2"), view);
    EXPECT_EQ(ask("connection:refresh-user-info", "u-9"), nullptr);
}

TEST_F(InfoTest, ConnectionFiguresAreAskedForOnceForAll) {
    answer({{"getconnectioninfo", row({{"connection_ping", "42"}})},
            {"serverrequestconnectioninfo",
             row({{"connection_ping", "7"}, {"connection_packetloss_total", "0.5"}})}});
    std::vector<Json> pings;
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
    EXPECT_EQ(ask("connection:get-client-connection-info", {{"clientId", 2}})->at("pingMs"), 42);
    EXPECT_EQ(ask("connection:get-client-connection-info", {{"clientId", 9}}), nullptr);
    EXPECT_FALSE(ask("connection:get-server-connection-info")->is_null());
}

TEST_F(InfoTest, AWindowOfFiguresFollowsThePersonToHisNextNumber) {
    for (auto [clid, unique_id] : {std::pair("2", "eve"), {"5", "bob"}})
        tab->session.clients.merge({{"clid", clid}, {"client_unique_identifier", unique_id}});
    auto figures_of = [&](const char* unique_id) {
        return *ask("connection:get-client-connection-info", {{"clientId", 2}, {"uniqueId", unique_id}});
    };
    answer({{"getconnectioninfo", row({{"connection_ping", "42"}})}});
    EXPECT_EQ(figures_of("bob")["clientId"], 5);
    EXPECT_EQ(figures_of("eve")["clientId"], 2);
    EXPECT_EQ(figures_of("who has left"), nullptr);
}

TEST_F(InfoTest, GoesAwayOnOneServerOrOnAll) {
    auto other = open_tab("b");
    ask("connection:set-away", {{"away", true}, {"message", "Tea"}});
    EXPECT_TRUE(tab->session.away);
    EXPECT_FALSE(other->session.away);
    EXPECT_TRUE(tab->session.input_muted);
    EXPECT_EQ(events_named("connection:on-sound-event").at(0)["key"], "away_activated");
    EXPECT_THAT(commands, testing::Contains("clientupdate client_away=1 client_away_message=Tea"));

    ask("connection:set-away", {{"away", true}, {"alltabs", true}});
    EXPECT_EQ(tab->session.away_message, "Tea");
    EXPECT_TRUE(other->session.away);
    ask("connection:set-away", {{"alltabs", true}});
    EXPECT_FALSE(tab->session.away || other->session.away);
    EXPECT_EQ(tab->session.away_message, "");
    registry.tabs.clear();
    EXPECT_EQ(ask("connection:set-away", {{"alltabs", true}}), fail("Nicht mit einem Server verbunden"));
}

}  // namespace
}  // namespace kq
