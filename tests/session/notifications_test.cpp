#include "session/greeting.h"
#include "session/properties.h"
#include "session_test.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Lines = std::vector<std::string>;

TEST_F(SessionTest, EveryNotificationHasItsEvents) {
    struct Case {
        std::string said;
        Lines events;
    };
    // The cases build on each other: each one begins with the people and channels that the previous one has
    // left.
    const std::vector<Case> story = {
        // People join, leave and change their channels.
        {"notifycliententerview cfid=0 ctid=1 reasonid=0 clid=13 client_nickname=Dan "
         "client_unique_identifier=uid13",
         {"sound user.joined.connect", "info: <13 Dan> connected to your channel Lobby", "tree ch-1 u-13"}},
        {"notifycliententerview cfid=2 ctid=1 reasonid=1 clid=14 client_nickname=Eve invokerid=12 "
         "invokername=Cid "
         "invokeruid=uid12",
         {"info: <14 Eve> appeared from Rooms to your channel Lobby, moved by <12 Cid>", "tree ch-1 u-14"}},
        {"notifycliententerview cfid=0 ctid=1 reasonid=0 clid=20 client_nickname=Query client_type=1",
         {"sound user.joined.connect"}},
        {"notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=20", {"sound user.left.disconnect"}},
        {"notifyclientleftview cfid=1 ctid=0 reasonid=8 reasonmsg=bye\\sall clid=13",
         {"sound user.left.disconnect", "info: <13 Dan> left the server (bye all)", "tree ch-1 -u-13"}},
        {"notifyclientleftview cfid=1 ctid=0 reasonid=6 bantime=90061 invokerid=10 invokername=me clid=14",
         {"sound user.banned", "warn: <14 Eve> was banned for 1d 1h 1m 1s by <10 me>.", "tree ch-1 -u-14"}},
        {"notifyclientleftview cfid=2 ctid=0 reasonid=4 clid=99",
         {"warn: <99 Client 99> was kicked from channel Rooms."}},
        {"notifyclientmoved clid=12 ctid=1 reasonid=0",
         {"sound user.joined", "info: <12 Cid> switched from channel Rooms to Lobby", "tree ch-1 ch-2 u-12"}},
        {"notifyclientmoved clid=12 ctid=3 reasonid=4 invokerid=11 invokername=Bob reasonmsg=out",
         {"sound user.left.kicked.channel",
          "warn: <12 Cid> was kicked from channel Lobby to Inner by <11 Bob> (out)", "tree ch-1 ch-3 u-12"}},
        {"notifyclientmoved clid=12 ctid=3 reasonid=0", {}},
        {"notifyclientmoved clid=99 ctid=3 reasonid=0", {}},

        // Names, permissions and groups of people change.
        {"notifyclientupdated clid=11 client_nickname=Bobby",
         {"info: <11 Bobby>: nickname changed from Bob to Bobby", "tree u-11"}},
        {"notifyclientupdated clid=10 client_nickname=myself",
         {"info: You are now known as myself.", "tree u-10"}},
        {"notifyclientupdated clid=11 client_version=4.2", {}},
        {"notifyservergrouplist sgid=6 name=Admin namemode=1", {}},
        {"notifyservergroupclientadded clid=10 sgid=6", {"sound group.server.assigned.self", "tree u-10"}},
        {"servergrouplist sgid=6 name=Boss", {"tree u-10"}},
        {"notifyservergroupclientdeleted clid=10 sgid=6", {"sound group.server.revoked.self", "tree u-10"}},
        {"notifychannelgrouplist cgid=8 name=Op namemode=2", {}},
        {"notifyclientchannelgroupchanged clid=11 cgid=8 cid=1", {"tree u-11"}},
        {"channelgrouplist cgid=8 name=Host", {"tree u-11"}},
        {"notifychannellist cid=3 channel_flag_password=1", {"tree ch-3"}},

        // Channels are created, changed and deleted.
        {"notifychannelcreated cid=4 cpid=0 channel_order=1 channel_name=New invokerid=10 invokername=me",
         {"sound channel.created", "info: Channel New has been created.", "tree server-root ch-4 ch-2",
          "server info"}},
        {"notifychanneledited cid=1 reasonid=10 channel_name=Hall invokerid=11 invokername=Bobby",
         {"sound channel.edited", "tree ch-1"}},
        {"notifychannelmoved cid=4 cpid=2 order=3 invokerid=10",
         {"sound channel.moved", "tree server-root ch-2 ch-4"}},
        {"notifychanneldeleted cid=4 invokerid=11 invokername=Bobby invokeruid=uid11",
         {"info: Channel New has been deleted by <11 Bobby>.", "tree ch-2 -ch-4", "server info"}},
        {"notifychannelunsubscribed cid=3", {"tree ch-3 -u-12"}},
        {"notifychannelhide cid=2",
         {"info: Channel Rooms has disappeared.", "tree server-root -ch-2 -ch-3", "server info"}},
        {"notifychannelshow cid=2 cpid=0 channel_order=1 channel_name=Rooms",
         {"info: Channel Rooms has appeared.", "tree server-root ch-2", "server info"}},

        // The server's own settings change.
        {"notifyserveredited virtualserver_name=Homely invokerid=11",
         {"sound server.edited", "connection:on-connections-changed", "tree server-root", "server info"}},
        {"notifyserverupdated virtualserver_maxclients=12a", {}},
        {"notifysomethingnew clid=11", {}},

        // Others poke the user.
        {"notifyclientpoke invokerid=11 invokername=Bobby invokeruid=uid11 msg=[b]hey[\\/b]",
         {"info: <11 Bobby> poked you: hey", "poke [b]hey[/b]"}},
        {"notifyclientpoke invokerid=11 msg=[b]\\s[\\/b]", {"info: <11 Bobby> poked you.", "poke [b] [/b]"}},

        // Somebody moves the user. For a moment after that, the program plays no sounds when others join or
        // leave the channel.
        {"notifyclientmoved clid=10 ctid=2 reasonid=1 invokerid=11 invokername=Bobby",
         {"sound user.moved.self", "info: You have been moved by <11 Bobby> from channel Hall to Rooms",
          "connection:on-moved", "tree ch-1 ch-2 u-10"}},
        {"notifycliententerview cfid=0 ctid=2 reasonid=0 clid=15 client_nickname=Fay",
         {"info: <15 Fay> connected to your channel Rooms", "tree ch-2 u-15"}},
    };
    for (const Case& step : story) EXPECT_EQ(after(step.said), step.events) << step.said;
}

TEST_F(SessionTest, ABatchIsPublishedOnceAndBeforeWhatSpeaksOfIt) {
    settle();
    handle(*tab, "notifyclientmoved clid=11 ctid=2 reasonid=0");
    handle(*tab, "notifyclientmoved clid=11 ctid=1 reasonid=0");
    handle(*tab, "notifycliententerview ctid=2 clid=13 client_nickname=Dan client_type_exact=3");
    handle(*tab, "notifyclientmoved clid=12 ctid=3 reasonid=2");
    handle(*tab, "notifyclientpoke invokerid=12 msg=here");
    runtime.run_for(milliseconds(0));
    auto lines = short_events();
    std::erase_if(lines, [](auto& line) { return line.starts_with("sound") || line.starts_with("info"); });
    EXPECT_THAT(lines, ElementsAre("tree ch-2 ch-3 u-12", "poke here"));
}

TEST_F(SessionTest, TheFirstSecondsOfAConnectionAreQuiet) {
    tab->session.sounds_from = runtime.now() + seconds(5);
    EXPECT_THAT(after("notifycliententerview ctid=1 clid=13 client_nickname=Dan"),
                ElementsAre("tree ch-1 u-13"));
    runtime.run_for(seconds(5));
    EXPECT_THAT(after("notifyclientleftview cfid=1 ctid=0 reasonid=3 clid=13"),
                ElementsAre("sound user.left.timeout", "info: <13 Dan> lost connection (timeout)",
                            "tree ch-1 -u-13"));
}

TEST_F(SessionTest, ChannelsWaitUntilTheConnectionIsComplete) {
    tab->session.state = TabState::reconnecting;
    settle();
    EXPECT_THAT(after("channellist cid=5 channel_name=Late|cid=0|cid=5 channel_topic=x"), IsEmpty());
    EXPECT_EQ(tab->session.staged_channels.size(), 1u);
    EXPECT_FALSE(tab->session.channels.find(5));
}

TEST_F(SessionTest, TheOwnEndIsRememberedAndChangesNothingElse) {
    EXPECT_THAT(after("notifyclientleftview clid=10 cfid=1 ctid=0 reasonid=6 bantime=-1 "
                      "invokername=[url=client:\\/\\/1\\/~]Bob reasonmsg=\\senough\\s"),
                IsEmpty());
    ASSERT_TRUE(tab->session.leave_reason);
    EXPECT_EQ(tab->session.leave_reason->invoker_name, "url=client://1/~]Bob");
    EXPECT_EQ(tab->session.leave_reason->reason_msg, "enough");
    EXPECT_EQ(tab->session.leave_reason->ban_time, 0);
    EXPECT_TRUE(tab->session.clients.find(10));
}

// On a large server, each update costs the pages much time. So the program must not send an update if nothing
// has changed that the pages show.
TEST_F(SessionTest, WhatPagesDoNotSeeIsNotPublished) {
    for (auto said : {"notifyclientpoke invokerid=12 msg=here", "notifyconnectioninforequest",
                      "notifyclientleftview clid=10 cfid=1 ctid=0 reasonid=5", "clientlist clid=11 cid=1"}) {
        handle(*tab, said);
        EXPECT_FALSE(tab->publication_due) << said;
    }
    tab->session.state = TabState::reconnecting;
    handle(*tab, "channellist cid=5 channel_name=Late");
    EXPECT_FALSE(tab->publication_due);
}

TEST_F(SessionTest, AGreetingReplacesWhatTheLastServerSaid) {
    handle(*tab,
           "notifyserveredited virtualserver_maxclients=32 virtualserver_uptime=60 virtualserver_version=3");
    registry.cached_license = [](auto&) { return 3; };
    handle(*tab,
           "initserver virtualserver_welcomemessage=[B]Hello[\\/B]\\s[x] virtualserver_hostmessage=Stop "
           "virtualserver_hostmessage_mode=3 aclid=7");
    const Session& session = tab->session;
    EXPECT_EQ(session.label, "voice.example.org");
    EXPECT_EQ(session.max_clients, 0);
    EXPECT_EQ(session.server_version, "");
    EXPECT_FALSE(session.uptime);
    EXPECT_EQ(session.license, "ATHP");
    EXPECT_EQ(session.own_clid, 7);
    using Message = std::pair<std::string, std::string>;
    EXPECT_THAT(session.host_messages, ElementsAre(Message("Hello [x]", "info"), Message("Stop", "error")));
    handle(*tab, "notifyserveredited virtualserver_name=Pier");
    EXPECT_EQ(tab->of<Greeting>().welcome_message, "[B]Hello[/B] [x]");
    handle(*tab, "notifyserveredited virtualserver_welcomemessage=Party");
    EXPECT_EQ(tab->of<Greeting>().welcome_message, "Party");
}

TEST_F(SessionTest, TheServerLearnsNoStatistics) {
    handle(*tab, "notifyconnectioninforequest");
    auto sent = tab->outgoing.pop_now();
    ASSERT_TRUE(sent);
    const auto& request = std::get<Request>(*sent);
    EXPECT_EQ(request.command, "setconnectioninfo");
    ASSERT_EQ(request.params.size(), 30u);
    EXPECT_EQ(request.params[6].first, "connection_server2client_packetloss_speech");
    EXPECT_EQ(request.params[29].first, "connection_bandwidth_received_last_minute_control");
}

TEST_F(SessionTest, FeaturesFollowByNameAfterTheSession) {
    struct Moves {
        std::string seen;
    };
    registry.follow("notifyclientmoved", [&](Tab& seen_tab, const Command&) {
        seen_tab.of<Moves>().seen += prop_text(*seen_tab.session.clients.find(11), "cid") + " ";
    });
    registry.follow("notifyclientmoved", [&](Tab& seen_tab, const Command&) {
        seen_tab.of<Moves>().seen += "second ";
        // Pages usually get changes of the channel tree a little later than other events. A feature can call
        // `finish_publication` before it sends an event about a moved client. The pages then get the changed
        // tree first.
        finish_publication(seen_tab);
        seen_tab.of<Moves>().seen += short_events().back();
    });
    handle(*tab, "notifyclientmoved clid=11 ctid=2");
    handle(*tab, "notifyclientupdated clid=11");
    EXPECT_EQ(tab->of<Moves>().seen, "2 second tree ch-1 ch-2 u-11");
}

TEST_F(SessionTest, EndlessTextsAreCutBetweenCharacters) {
    std::string endless = "x";
    for (int i = 0; i < 100'000; ++i) endless += "ä";
    handle(*tab, "notifyclientupdated clid=11 client_nickname=" + endless);
    EXPECT_EQ(prop_text(*tab->session.clients.find(11), "client_nickname"), endless.substr(0, 16'383));
    handle(*tab, "notifyserveredited virtualserver_name=" + endless);
    EXPECT_EQ(tab->session.server_name.size(), 16'383u);
    after("notifyclientleftview clid=12 reasonid=8 reasonmsg=" + endless);
    EXPECT_LE(text_at(events_named("connection:on-event-log").at(0), "text").size(), 16'384u);
}

TEST_F(SessionTest, AServerCannotBlowUpOneClient) {
    std::string properties, groups;
    for (int i = 0; i < 1000; ++i) {
        properties += " key" + std::to_string(i);
        groups += "6,";
    }
    handle(*tab, "notifyservergrouplist sgid=6 namemode=1 iconid=1 name=" + std::string(10'000, 'x'));
    handle(*tab, "notifyclientupdated clid=11 client_servergroups=" + groups);
    handle(*tab, "notifyclientupdated clid=11 client_nickname=Bobby" + properties);
    EXPECT_LT(json_text(tree_json(*tab)).size(), 30'000u);
    EXPECT_LE(tab->session.clients.find(11)->size(), 256u);
    EXPECT_EQ(prop_text(*tab->session.clients.find(11), "client_nickname"), "Bobby");
}

TEST_F(SessionTest, AClosedTabIsSilent) {
    close_tab(registry, "tab-1");
    auto next = connect("tab-1");
    settle();
    handle(*tab, "notifyclientmoved clid=11 ctid=2");
    handle(*tab, "notifyclientpoke invokerid=11 msg=ghost");
    reset_session(*tab);
    publish_whole_session(*tab);
    runtime.run_for(seconds(1));
    EXPECT_THAT(short_events(), IsEmpty());
    EXPECT_EQ(registry.find("tab-1"), next);
}

struct Notes {
    std::string text;
};

TEST_F(SessionTest, WorkForALoginEndsWithTheNextOneAndAllOfItWithTheTab) {
    std::string course;
    tab->scope.at_end([&] { course += "tab "; });
    tab->of<Notes>().text = "kept";
    auto begin_work = [&] {
        tab->of_login<Notes>().text = "for this login";
        tab->login.at_end([&] { course += "login "; });
    };
    begin_work();
    tab->session.state = TabState::reconnecting;
    reset_session(*tab);
    // After the connection is lost, the tab keeps the data of its login until the next login. So the `at_end`
    // callback of this login has not run yet.
    EXPECT_EQ(course, "");
    handle(*tab, "initserver aclid=10");
    EXPECT_EQ(course, "login ");
    EXPECT_EQ(tab->of_login<Notes>().text, "");

    begin_work();
    close_tab(registry, "tab-1");
    EXPECT_EQ(course, "login login tab ");
    // A task can still run after its tab was closed. So the tab's data must still exist.
    EXPECT_EQ(tab->of<Notes>().text, "kept");
    EXPECT_EQ(tab->of_login<Notes>().text, "for this login");
}

}  // namespace
}  // namespace kq
