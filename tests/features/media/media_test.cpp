/*
 * Drives the media feature from outside and checks what comes out. Text from the server goes in
 * through hear, calls of a page through ask, and window events through handle_window_event. The
 * results are read as commands with sent, as events with last, or from the state of the tab. A
 * test that needs certain answers sets program.server or the reader of the tab's outgoing
 * requests. Lists of broadcasts are told only after a delay, so checks on them follow run_for.
 * Bitrates and watch messages are also tested through plain functions, without a program.
 */
#include "features/features.h"
#include "features/media/own_videos.h"
#include "features/media/rtc_session.h"
#include "features/media/watch_together.h"
#include "session/notifications.h"
#include "session/refusals.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct MediaTest : testing::Test {
    TestProgram program;
    HttpRequest searched;
    // The answer to each HTTP request; a test changes it before it asks. searched keeps the last
    // request, and its empty url shows that none was made.
    HttpAnswer found{.status = 200, .body = "{}"};
    std::shared_ptr<Tab> tab = program.open_tab("1");

    MediaTest() {
        program.windows.open = {"main", "other"};
        program.program.http = [this](HttpRequest request) -> Task<HttpAnswer> {
            searched = std::move(request);
            co_return found;
        };
        program.program.services.videos = "https://videos.example.org";
        program.router.set_page_scope([this](auto& window) { return program.windows.scopes(window).page; });
        add_voice(program.program);
        add_media(program.program);
        // The user is client 1, Ann, and Bob is client 2, both in channel 10. So notifications
        // with clid=1 or sclid=1 are about the user.
        tab->session.own_clid = 1;
        tab->session.clients.merge({{"clid", "1"}, {"cid", "10"}, {"client_nickname", "Ann"}});
        tab->session.clients.merge({{"clid", "2"}, {"cid", "10"}, {"client_nickname", "Bob"}});
        tab->session.clients.set(2, "client_unique_identifier", "bob");
    }
    void hear_at_once(const std::string& text) {
        for (auto& command : parse_commands(text)) handle_notification(*tab, command);
    }
    void hear(const std::string& text) {
        hear_at_once(text);
        // Waits until the pages have received the complete list of broadcasts.
        program.runtime.run_for(milliseconds(300));
    }
    // Returns the error's text in place of an answer, so one comparison covers both. The kind of
    // the error is lost; tests that need it call program.ask.
    Json ask(const std::string& channel, Json payload = nullptr, const std::string& window = "main") {
        auto answer = program.ask("media:" + channel, std::move(payload), window);
        return answer ? *answer : Json(answer.error().text);
    }
    Json last(const std::string& event) {
        auto all = program.events_named(event);
        return all.empty() ? Json() : all.back();
    }
    // Empties the record, so each call returns only the commands since the one before. Some tests
    // call it just to discard those.
    std::vector<std::string> sent() { return std::exchange(program.commands, {}); }
};

TEST_F(MediaTest, TellsWhoShowsSomethingInOurChannel) {
    // The third entry has client 0 and the fourth has type 2, so both are dropped. Bob's two
    // remain, sorted by type, and streamid=8 serves as the id of a broadcast just like bid=7.
    hear(
        "notifybroadcastvideo sclid=2 bt=1 bid=7|sclid=2 bt=0 streamid=8|sclid=0 bt=1 bid=9|sclid=3 bt=2 "
        "bid=9");
    EXPECT_THAT(sent(), ElementsAre("requeststreaminfo"));
    Json both{{{"clientId", 2}, {"broadcastId", 8}, {"type", 0}, {"nickname", "Bob"}, {"uniqueId", "bob"}},
              {{"clientId", 2}, {"broadcastId", 7}, {"type", 1}, {"nickname", "Bob"}, {"uniqueId", "bob"}}};
    EXPECT_EQ(last("media:on-broadcasts")["broadcasts"], both);
    EXPECT_EQ(ask("list-broadcasts"), both);
    EXPECT_THAT(tab->session.screen_live, ElementsAre(2));

    // Bob is still in the user's channel, so the list of broadcasts does not change
    hear("notifyclientmoved clid=2 ctid=10");
    EXPECT_EQ(ask("list-broadcasts").size(), 2u);
    hear("notifybroadcastvideo sclid=1 bt=1 bid=5");
    EXPECT_EQ(ask("list-broadcasts").size(), 1u) << "after other news the list begins anew";

    // The assignment links stream 5 with the user's broadcast 5 of type 1. So Bob, who joins
    // stream 5, counts as a viewer of the screen, while camera stays null because there is no such
    // stream.
    hear("notifyrtcstreamassignment sclid=1 streamid=5");
    hear("notifystreamjoined streamid=5 clid=2 clname=Bob");
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["viewers"],
              Json::array({{{"clientId", 2}, {"nickname", "Bob"}}}));
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["screen"], 1);
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["camera"], nullptr);
    EXPECT_EQ(last("media:on-rtc-stream-assignment")["streamid"], "5");
    auto told = program.events_named("media:on-broadcasts").size();
    // The entries come at 0, 150 and 300 ms, and each restarts a wait of 200 ms. So nothing is
    // told by the end of the loop at 450 ms, and the list goes out during the 150 ms after it.
    for (auto entry : {"2 bt=1 bid=7", "3 bt=1 bid=8", "1 bt=1 bid=5"}) {
        hear_at_once(std::string("notifybroadcastvideo sclid=") + entry);
        program.runtime.run_for(milliseconds(150));
        EXPECT_EQ(program.events_named("media:on-broadcasts").size(), told)
            << "an incomplete list would look as if the others were gone";
    }
    program.runtime.run_for(milliseconds(150));
    EXPECT_EQ(last("media:on-broadcasts")["broadcasts"].size(), 3u);
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["screen"], 1)
        << "the user's own broadcast came late in the list";
    // This is other news, so the next entry begins a new list. That list lacks the user's
    // broadcast, so its viewers are forgotten once the list is complete.
    hear("notifyclientupdated clid=2");
    hear("notifybroadcastvideo sclid=2 bt=1 bid=7");
    program.runtime.run_for(seconds(2));
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["viewers"], Json::array());
    hear("notifyclientleftview clid=2");
    EXPECT_EQ(last("media:on-broadcasts")["broadcasts"], Json::array());
    EXPECT_TRUE(tab->session.screen_live.empty());
    // No new assignment came for this broadcast, so the number of viewers is unknown. null says
    // that, where 0 would claim that nobody watches.
    hear("notifybroadcastvideo sclid=1 bt=1 bid=5");
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["screen"], nullptr) << "somebody may watch it";
}

TEST_F(MediaTest, AStreamThatBeginsAsAListEndsHasItsViewers) {
    hear_at_once("notifybroadcastvideo sclid=0 bt=0 bid=0");
    // A list ends 200 ms after its last entry. The stream is assigned at 199 ms, and at 201 ms the
    // list has ended without it. The stream must survive that, or Bob's joining wouldn't be
    // counted.
    program.runtime.run_for(milliseconds(199));
    hear_at_once("notifyrtcstreamassignment sclid=1 streamid=5");
    program.runtime.run_for(milliseconds(2));
    hear("notifybroadcastvideo sclid=1 bt=1 bid=5");
    hear("notifystreamjoined streamid=5 clid=2 clname=Bob");
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["screen"], 1);
}

TEST_F(MediaTest, LongListsAreNotToldAnewForEachEntry) {
    hear("notifybroadcastvideo sclid=1 bt=1 bid=5");
    hear("notifyrtcstreamassignment sclid=1 streamid=5");
    auto told = [&] {
        return program.events_named("media:on-broadcasts").size() +
               program.events_named("connection:on-own-stream-viewers-changed").size();
    };
    auto before = told();
    // Clients 2 to 400 join, which makes 399 viewers. No time passes in this loop or the next, so
    // their 799 notifications may cause at most 4 events of the two kinds together.
    for (int i = 2; i <= 400; ++i) {
        auto client = std::to_string(i);
        hear_at_once("notifystreamjoined streamid=5 clid=" + client + " clname=Bob");
    }
    for (int i = 1; i <= 400; ++i) {
        auto client = std::to_string(i);
        hear_at_once("notifybroadcastvideo sclid=" + client + " bt=1 bid=" + (i == 1 ? "5" : "9" + client));
    }
    program.runtime.run_for(seconds(1));
    EXPECT_LE(told() - before, 4u);
    EXPECT_EQ(last("media:on-broadcasts")["broadcasts"].size(), 400u);
    EXPECT_EQ(last("connection:on-own-stream-viewers-changed")["viewers"].size(), 399u);
}

TEST_F(MediaTest, PagesReadNoDescriptionWithoutEnd) {
    // Sends a description with the given number of parts and lines in each part. Returns how many
    // descriptions the pages have received since the test began, so a refused one leaves the
    // number as it was.
    auto heard = [&](int parts, int lines = 1) {
        std::string description = "v=0";
        for (int i = 0; i < parts; ++i) {
            description += "\\nm=video";
            for (int line = 1; line < lines; ++line) description += "\\na=fmtp:96\\sx=1";
        }
        hear("notifyrtcsessiondescription mode=offer sdp=" + description);
        return program.events_named("media:on-rtc-description").size();
    };
    EXPECT_EQ(heard(40), 1u);
    EXPECT_EQ(heard(1000), 1u);
    EXPECT_EQ(heard(1, 1000), 1u);
    // These 3000 lines pass although 1000 parts, or 1000 lines in one part, don't. So the parts
    // and the lines of a part are limited separately.
    EXPECT_EQ(heard(10, 300), 2u);
    hear("notifyrtcsessiondescription mode=" + std::string(4'000'000, 'x') + " sdp=v=0");
    EXPECT_EQ(heard(40), 3u);
}

TEST(Bitrate, KeepsToWhatIsAllowed) {
    struct {
        // 0 stands for no wish, and then the limit itself is chosen. If there is no limit either,
        // the result stays 0.
        std::int64_t wanted;
        // Empty means that the limit isn't known, and then 2,500,000 applies; -1 means no limit,
        // and 0 allows nothing. Other values are multiplied by 1000: 1500 turns a wish of
        // 3,000,000 into 1,500,000. For INT64_MAX the product would overflow, so the result stays
        // at INT64_MAX.
        std::optional<std::int64_t> max_kbps;
        std::int64_t bitrate;
    } cases[] = {{4'000'000, {}, 2'500'000},
                 {900'000, {}, 900'000},
                 {0, {}, 2'500'000},
                 {4'000'000, -1, 4'000'000},
                 {0, -1, 0},
                 {3'000'000, 1500, 1'500'000},
                 {0, 1500, 1'500'000},
                 {4'000'000, 0, 0},
                 {5, INT64_MAX, 5},
                 {0, INT64_MAX, INT64_MAX}};
    for (auto& each : cases)
        EXPECT_EQ(choose_bitrate(each.wanted, each.max_kbps), each.bitrate) << each.wanted;
}

TEST_F(MediaTest, AnnouncesAScreenWithinTheLimits) {
    EXPECT_EQ(ask("start-screen-share", {{"ssrc", -1}}), "Ungültige SSRC");
    // The number of announcements that the server still refuses. The lambda reads it by reference,
    // so the test can set it again for later steps.
    int refusals = 1;
    program.server = [&](const Request& request) -> CommandReply {
        if (request.command == "broadcastvideo" && refusals-- > 0)
            return std::unexpected(refusal_error("refused", 2568));
        if (request.command == "permidgetbyname")
            return std::vector<PropertyMap>{{{"permsid", "i_video_max_kbps"}, {"permid", "9"}}};
        return std::vector<PropertyMap>();
    };
    // The first announcement asks for 2,500,000 and is refused, so the program tries 1,500,000,
    // which is 60 percent of it. The ssrc given as text becomes a number.
    EXPECT_EQ(ask("start-screen-share", {{"ssrc", "5"}, {"audioSsrc", 6}}),
              (Json{{"ok", true}, {"ssrc", 5}, {"bitrate", 1'500'000}}));
    EXPECT_THAT(
        sent(),
        ElementsAre("permidgetbyname permsid=b_video_screen|permsid=b_video_camera|permsid=i_video_max_kbps",
                    "broadcastvideo type=1 ssrc=5 audio_ssrc=6 broadcast_bitrate_max=2500000 "
                    "broadcast_keyframe_interval=5000",
                    "broadcastvideo type=1 ssrc=5 audio_ssrc=6 broadcast_bitrate_max=1500000 "
                    "broadcast_keyframe_interval=5000"));

    // The user enters two other channels during a broadcast. The first one only allows a lower bitrate, so
    // the program reduces the bitrate. The second one forbids broadcasts, so the broadcast ends.
    hear("notifyclientneededpermissions permid=9 permvalue=800");
    sent();
    hear("notifyclientmoved clid=1 ctid=11");
    program.runtime.run_for(seconds(1));
    EXPECT_THAT(sent(), ElementsAre("requeststreaminfo", HasSubstr("broadcast_bitrate_max=800000")));
    EXPECT_EQ(last("media:on-local-broadcast-limited")["bitrate"], 800'000);
    // One refusal would only lead to a second try with a lower bitrate. Two refusals use up both
    // tries and end the broadcast.
    refusals = 2;
    hear("notifyclientmoved clid=1 ctid=12");
    program.runtime.run_for(seconds(1));
    auto ended = last("media:on-local-broadcast-ended");
    EXPECT_EQ(ended["reason"], "permission");
    EXPECT_EQ(ended["message"], "refused");
    sent();
    hear("notifyclientmoved clid=1 ctid=13");
    program.runtime.run_for(seconds(1));
    EXPECT_THAT(sent(), ElementsAre("requeststreaminfo"));

    refusals = 9;
    EXPECT_THAT(std::string(ask("start-camera", {{"ssrc", 5}, {"audioSsrc", 6}})),
                HasSubstr("Kamera-Stream abgelehnt (fehlende Rechte)"));
    // audioSsrc isn't passed on for a camera. The second try asks for 480,000, again 60 percent,
    // this time of the 800,000 allowed.
    EXPECT_THAT(sent(), ElementsAre(testing::Not(HasSubstr("audio_ssrc")), HasSubstr("max=480000")));
    EXPECT_EQ(ask("get-video-permissions"), (Json{{"screen", true}, {"camera", true}, {"maxKbps", 800}}));
}

TEST_F(MediaTest, WhatWasStoppedMeanwhileIsNotAnnounced) {
    program.server = [&](const Request& request) {
        // Ends the share while the program still waits for the ids of the permissions. So it has
        // to look again after the wait, before it announces anything.
        if (request.command == "permidgetbyname") tab->of_login<MediaState>().of(Video::screen).end();
        return std::vector<PropertyMap>();
    };
    EXPECT_EQ(ask("start-screen-share", {{"ssrc", 5}}), "Die Übertragung wurde schon beendet");
    for (auto& command : sent()) EXPECT_FALSE(command.starts_with("broadcastvideo")) << command;
}

TEST_F(MediaTest, ARequestForTheLimitsWaitsForTheServer) {
    tab->outgoing.set_reader([&](Outgoing item) {
        auto request = std::make_shared<Request>(std::get<Request>(std::move(item)));
        program.runtime.spawn([&, request]() -> Task<> {
            co_await program.runtime.sleep_for(milliseconds(50));
            // permget asks for the limit, 1200; the other request gets id 3 for b_video_screen.
            // With that id the program can apply the notification below, which sets permission 3
            // to 0, so screen becomes false.
            auto is_limit = request->command == "permget";
            request->reply.send(std::vector<PropertyMap>{
                is_limit ? PropertyMap{{"permvalue", "1200"}}
                         : PropertyMap{{"permsid", "b_video_screen"}, {"permid", "3"}}});
            co_return Result<>();
        });
    });
    hear("notifyclientneededpermissions permid=3 permvalue=0");
    std::vector<Json> answers;
    // A reply takes 50 ms. The calls after 0 and 20 ms start within that time and the one after 70
    // ms starts later, yet all three must get the same complete limits. wait is copied, because
    // the loop is over before the tasks go on.
    for (int wait : {0, 20, 70})
        program.runtime.spawn([&, wait]() -> Task<> {
            co_await program.runtime.sleep_for(milliseconds(wait));
            answers.push_back(
                CO_TRY(co_await program.router.dispatch("media:get-video-permissions", nullptr, "main")));
            co_return Result<>();
        });
    program.runtime.run_for(seconds(1));
    EXPECT_THAT(answers,
                testing::AllOf(testing::SizeIs(3),
                               testing::Each(Json{{"screen", false}, {"camera", true}, {"maxKbps", 1200}})));
}

TEST_F(MediaTest, AShareThatIsStartingFollowsTheUserIntoAnotherChannel) {
    hear("notifybroadcastvideo sclid=2 bt=1 bid=7");
    program.server = [&](const Request& request) {
        // Moves the user while the server still handles the announcement. own_moves is 0 only
        // before the first move, so the second announcement doesn't cause another move, and the
        // count ends at 2.
        if (request.command == "broadcastvideo" && tab->of_login<MediaState>().own_moves == 0)
            hear_at_once("notifyclientmoved clid=1 ctid=11");
        return std::vector<PropertyMap>();
    };
    ask("start-screen-share", {{"ssrc", 5}});
    program.runtime.run_for(seconds(1));
    EXPECT_EQ(std::ranges::count_if(sent(), [](auto& each) { return each.starts_with("broadcastvideo"); }),
              2);
}

TEST_F(MediaTest, ABroadcastCanGoOnWithAnotherWindow) {
    ask("start-screen-share", {{"ssrc", 5}, {"name", "Letters"}});
    ask("configure-broadcast", {{"mode", "screen"}, {"name", "Screen"}, {"isDesktop", true}});
    // This call names only the bitrate, so name and is_desktop must keep the values from the call
    // before.
    ask("configure-broadcast", {{"mode", "screen"}, {"bitrate", 2'000'000}});
    auto& shown = tab->of_login<MediaState>().of(Video::screen).running;
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->name, "Screen") << "as the tray icon's menu names it";
    EXPECT_TRUE(shown->is_desktop) << "otherwise others would see the user's pokes";
}

TEST_F(MediaTest, EndsEverywhereWithoutItsPage) {
    auto second = program.open_tab("2");
    for (auto connection : {"1", "2"}) ask("start-screen-share", {{"ssrc", 5}, {"connectionId", connection}});
    sent();
    // Without a connectionId the call covers both tabs. Each sends ssrc=0, which ends its
    // broadcast, and each causes its own event.
    ask("stop-sharing");
    EXPECT_EQ(program.events_named("media:on-local-broadcast-ended").size(), 2u);
    EXPECT_EQ(last("media:on-local-broadcast-ended")["reason"], "stopped");
    EXPECT_EQ(std::ranges::count(sent(), "broadcastvideo type=1 ssrc=0"), 2);
}

TEST_F(MediaTest, EndsWithItsPageAndWithItsMediaConnection) {
    bool is_shown = false;  // whether the user was sharing the screen when the program last reported a change
    // Reads the state only when a change is reported. So the checks below also fail if the
    // broadcast ends but nobody is told.
    program.registry.changes.follow(program.runtime.scope, [&] {
        is_shown = tab->of_login<MediaState>().of(Video::screen).running.has_value();
    });
    ask("start-screen-share", {{"ssrc", 5}});
    EXPECT_TRUE(is_shown);
    ask("rtc-session-reset");
    EXPECT_FALSE(is_shown);
    ask("start-screen-share", {{"ssrc", 5}});
    EXPECT_TRUE(is_shown);
    handle_window_event(program.windows, {WindowEvent::Kind::page_died, "main", ""});
    program.runtime.run_for(milliseconds(100));
    EXPECT_FALSE(is_shown);
}

TEST_F(MediaTest, EndsWhenTheConnectionIsLost) {
    hear("notifybroadcastvideo sclid=2 bt=1 bid=7");
    ask("start-screen-share", {{"ssrc", 5}});
    EXPECT_EQ(ask("native-capture-start", {{"sourceId", "screen:0"}})["width"], 64);
    // Setting the state directly tells nobody, so the test reports the change itself, and the
    // program ends the share in response.
    tab->session.state = TabState::reconnecting;
    program.registry.changes.tell();
    program.runtime.run_for(seconds(1));
    EXPECT_EQ(last("media:on-local-broadcast-ended")["reason"], "disconnected");
    EXPECT_EQ(last("media:on-broadcasts")["broadcasts"], Json::array());
    sent();
    tab->session.state = TabState::connected;
    hear("notifyclientmoved clid=1 ctid=12");
    program.runtime.run_for(seconds(1));
    for (auto& command : sent()) EXPECT_EQ(command, "requeststreaminfo") << "it never begins again by itself";
}

TEST_F(MediaTest, OnlyOneWindowHasTheMediaConnection) {
    Json offer{{"mode", "offer"}, {"sdp", "v=0"}};
    EXPECT_EQ(ask("rtc-description", offer), Json());
    EXPECT_EQ(program.ask("media:rtc-description", offer, "other").error().kind,
              failure::other_window_has_session);
    EXPECT_EQ(ask("rtc-description", {{"mode", "offer"}}), "Ungültige Sitzungsbeschreibung");
    ask("rtc-ice-candidate", {{"candidate", "a b"}, {"mediaLine", "3"}});
    // A blank candidate is sent as a command without parameters, while the space inside the other
    // one is escaped as \s.
    ask("rtc-ice-candidate", {{"candidate", " "}});
    EXPECT_EQ(ask("join-broadcast", {{"broadcastId", 7}, {"type", 2}}), "Ungültiger Übertragungstyp");
    EXPECT_EQ(ask("join-broadcast", {{"broadcastId", "7"}, {"type", 1}}), Json());
    EXPECT_THAT(sent(), ElementsAre("rtcsessiondescribe mode=offer sdp=v=0",
                                    R"(rtcicecandidate media_line=3 candidate=a\sb)", "rtcicecandidate",
                                    "broadcastvideojoin bt=1 bid=7"));

    // The window that had the connection is gone. The program leaves its broadcast first and then
    // resets the session, and after that the other window can send its offer.
    handle_window_event(program.windows, {WindowEvent::Kind::destroyed, "main", ""});
    program.runtime.run_for(seconds(1));
    EXPECT_THAT(sent(), ElementsAre("broadcastvideoleave bt=1 bid=7", "rtcsessionreset"));
    EXPECT_EQ(ask("rtc-description", offer, "other"), Json());
    EXPECT_EQ(ask("rtc-session-reset", nullptr, "other"), Json());

    hear("notifybroadcastvideo sclid=2 bt=1 bid=7");
    // Every command now fails with this text. The program recognizes that the broadcast is gone
    // and takes it off the list without waiting for news.
    program.server = [](auto&) -> CommandReply { return fail("Broadcast does not exist"); };
    EXPECT_EQ(program.ask("media:join-broadcast", {{"broadcastId", 7}, {"type", 1}}, "other").error().kind,
              failure::broadcast_gone);
    EXPECT_EQ(last("media:on-broadcasts")["broadcasts"], Json::array());
}

TEST(WatchTogether, CarriesNothingButWhatBelongsToIt) {
    auto clean = [](const char* text) { return clean_watch_message(*parse_json(text)).value_or(Json()); };
    // Compares text, because 7 and 7.0 are equal as Json values. followingId must become a whole
    // number and time a fraction, and the unknown x and y must be dropped.
    EXPECT_EQ(json_text(clean(R"({"type": "control", "payload": {"followingId": 7.0, "x": 1,
                                  "status": {"status": "paused", "time": 12, "y": 2}}})")),
              R"({"payload":{"followingId":7,"status":{"status":"paused","time":12.0}},"type":"control"})");
    EXPECT_EQ(clean(R"({"type": "player-closed", "payload": null})")["payload"], Json::object());
    // Each of these must be refused as a whole, not passed on without its wrong part. A null
    // videoUrl is wrong, though a missing one is allowed.
    for (auto text : {R"(7)", R"({"type": "other"})", R"({"type": "control", "payload": "x"})",
                      R"({"type": "control", "payload": {"followingId": 2.5}})",
                      R"({"type": "control", "payload": {"followingId": -1}})",
                      R"({"type": "control", "payload": {"videoUrl": 1}})",
                      R"({"type": "control", "payload": {"videoUrl": null}})",
                      R"({"type": "control", "payload": {"status": {"status": "paused", "time": null}}})",
                      R"({"type": "control", "payload": {"guestControl": "yes"}})",
                      R"({"type": "control", "payload": {"status": "paused"}})",
                      R"({"type": "control", "payload": {"status": {"status": "paused", "time": -1}}})"})
        EXPECT_EQ(clean(text), Json()) << text;
    std::string longest;
    // Each of these characters takes two bytes in UTF-8, so the text has 2048 characters in 4096
    // bytes. That much passes, and one more character is too long.
    for (int i = 0; i < 2048; ++i) longest += "ä";
    EXPECT_NE(clean_watch_message({{"type", "control"}, {"payload", {{"videoUrl", longest}}}}), std::nullopt);
    EXPECT_EQ(clean_watch_message({{"type", "control"}, {"payload", {{"videoUrl", longest + "x"}}}}),
              std::nullopt);
}

TEST_F(MediaTest, PeopleWatchTogether) {
    ask("watch-together-send", {{"type", "control"}});
    EXPECT_THAT(
        sent(),
        ElementsAre(R"(plugincmd name=ostrel-w2g data={"payload":{},"type":"control"} targetmode=1)"));
    hear(
        R"(notifyplugincmd name=ostrel-w2g data={"type":"control"} invokerid=2 invokername=Bob invokeruid=u)");
    auto event = last("media:on-watch-together");
    EXPECT_EQ(event["clientName"], "Bob");
    EXPECT_EQ(event["message"]["type"], "control");
    // U+202E reverses the direction of the text after it, so it is removed from the name, which
    // leaves Bb.
    hear(
        "notifyplugincmd name=ostrel-w2g data={\"type\":\"control\"} invokerid=9 invokername=B\u202eb "
        "invokeruid=u");
    EXPECT_EQ(last("media:on-watch-together")["clientName"], "Bb");
    hear(R"(notifyplugincmd name=ostrel-w2g data={"type":"control"} invokerid=0)");
    // sent by the user (client 1), so pages get no event
    hear(R"(notifyplugincmd name=ostrel-w2g data={"type":"control"} invokerid=1)");
    // Client 0, the user and another plugin name bring no event, so the count stays at the 2 from
    // above.
    hear(R"(notifyplugincmd name=other data={"type":"control"} invokerid=2)");
    EXPECT_EQ(program.events_named("media:on-watch-together").size(), 2u);
}

TEST_F(MediaTest, FindsVideos) {
    EXPECT_EQ(ask("watch-together-search", "  "), Json::array());
    EXPECT_EQ(searched.url, "");
    Json video{{"videoId", "abcdefghi-_"},
               {"title", {{"runs", {{{"text", "One "}}, {{"text", "song"}}}}}},
               {"ownerText", {{"simpleText", "Somebody"}}}};
    Json bad = video;
    // This id has 11 characters like the good one, so it is the characters that rule it out, not
    // the length.
    bad["videoId"] = "../../../..";
    // The renderers are found under the unknown key a, and the video that comes twice is returned
    // once.
    found.body = json_text(
        {{"a", {{{"videoRenderer", bad}}, {{"videoRenderer", video}}, {{"videoRenderer", video}}}}});
    EXPECT_EQ(ask("watch-together-search", {{"query", " song "}}), Json::array({{{"videoId", "abcdefghi-_"},
                                                                                 {"title", "One song"},
                                                                                 {"channel", "Somebody"},
                                                                                 {"duration", ""},
                                                                                 {"views", ""},
                                                                                 {"published", ""}}}));
    EXPECT_EQ(searched.url, "https://videos.example.org/youtubei/v1/search?prettyPrint=false");
    EXPECT_EQ(parse_json(*searched.body)->at("query"), "song");
    // The body still holds the video, so the status alone must cause the error.
    found.status = 500;
    EXPECT_EQ(ask("watch-together-search", "song"), "YouTube-Fehler (500)");
}

}  // namespace
}  // namespace kq
