/*
 * Feeds the program the text that a server would send, and checks what pages see of a music bot
 * and which commands their requests cause. `hear` passes notifications to the tab, where they fill
 * the BotCache, and `connection:get-bot-info` builds its answer from that cache. In the other
 * direction, `ask` sends a `bot:` request, and the commands that result are recorded in `commands`
 * and answered by `server`. Tests may replace `server` to refuse a command, or read the tab's
 * outgoing queue themselves to answer late. The later tests cover how song lists are loaded, kept
 * and limited.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/translations.h"
#include "features/bots/bot_cache.h"
#include "features/features.h"
#include "session/notifications.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

struct BotsTest : testing::Test, TestProgram {
    std::shared_ptr<Tab> tab;
    // The events that the fake server sends just before it answers a command. Each pair contains the
    // beginning of the command, and the events.
    std::vector<std::pair<std::string, std::string>> news;
    std::vector<std::pair<std::string, CommandReply>> replies;

    BotsTest() {
        set_locale("de");
        add_bots(program);
        tab = open_tab("a");
        // The events are heard before the reply is returned, so they are in the cache by the time
        // the program sees the answer. All matching entries of `news` are told, but only the first
        // matching entry of `replies` is used. A command without an entry succeeds with no rows.
        server = [this](const Request& request) -> CommandReply {
            auto text = build_command_text(request.command, request.params, request.switches);
            for (auto& [beginning, told] : news)
                if (text.starts_with(beginning)) hear(told);
            for (auto& [beginning, reply] : replies)
                if (text.starts_with(beginning)) return reply;
            return std::vector<PropertyMap>();
        };
        // The bot has three numbers that the tests tell apart: client 17 for pages and for
        // clientedit, database id 70 for the musicbot commands, and playlist 5 for the playlist
        // commands. The volume "0.5x" ends in a stray letter and must still be read as 50 percent.
        // Client 18 has no client_type and is a person.
        hear(
            "notifycliententerview clid=17 cid=1 client_nickname=Jukebox client_type=4 client_database_id=70 "
            "client_playlist_id=5 player_state=2 player_volume=0.5x player_max_index=90 player_seekable=1");
        hear("notifycliententerview clid=18 cid=1 client_nickname=Ann client_database_id=71");
    }
    void hear(std::string_view text) {
        for (const Command& command : parse_commands(text)) handle_notification(*tab, command);
    }
    // Pages may name the bot as "u-17" or as "17". Both mean client 17.
    Json bot() { return ask("connection:get-bot-info", "u-17").value(); }
    std::vector<std::string> songs() {
        std::vector<std::string> titles;
        for (auto& song : bot()["playlist"]) titles.push_back(song["title"]);
        return titles;
    }
};

TEST_F(BotsTest, PagesSeeWhatTheServerToldPieceByPiece) {
    // Only the first row names the playlist, and the second belongs to it as well. The second song
    // has neither a title nor a length, so pages see its URL as the title and 0 as the duration.
    // The thumbnail "none" counts as no picture.
    hear(
        "notifyplaylistsonglist playlist_id=5 song_id=1 song_url=http:\\/\\/a song_metadata_title=One "
        "song_metadata_thumbnail_url=none song_length=90|song_id=2 song_url=http:\\/\\/b");
    // This event has no title. "One" must be found in the playlist by the id of the song.
    hear("notifymusicplayersongchange bot_id=70 song_id=1 song_url=http:\\/\\/a player_replay_index=30");
    // The version is copied from the answer itself, because its value is not fixed. Only its
    // presence is checked here.
    EXPECT_EQ(
        bot(),
        (Json{{"id", "u-17"},
              {"name", "Jukebox"},
              {"status", "Wiedergabe"},
              {"volume", 50},
              {"clientId", 17},
              {"botDatabaseId", 70},
              {"playerState", 2},
              {"playlistId", 5},
              {"replayIndex", 30},
              {"bufferedIndex", 0},
              {"maxIndex", 90},
              {"seekable", true},
              {"playlistVersion", bot()["playlistVersion"]},
              {"currentTrack", "One"},
              {"currentTrackId", 1},
              {"currentTrackUrl", "http://a"},
              {"playlist",
               {{{"id", 1}, {"title", "One"}, {"description", ""}, {"url", "http://a"}, {"duration", 90}},
                {{"id", 2},
                 {"title", "http://b"},
                 {"description", ""},
                 {"url", "http://b"},
                 {"duration", 0}}}}}));
    // Reading the state sends nothing to the server. Pages ask for it every second, so a command
    // each time would add up.
    EXPECT_THAT(commands, IsEmpty());

    // Each event in this table can be the first sign of a new track. The program must then remove all details
    // of the previous track.
    const std::pair<const char*, const char*> news[] = {
        {"notifymusicstatus bot_id=70 player_title=Still\\sOne", "Still One"},
        {"notifymusicstatus bot_id=70 song_id=2 song_url=http:\\/\\/b", "http://b"},
        {"notifyclientinfo clid=17 song_id=2 song_title=Two song_thumbnail=http:\\/\\/picture", "Two"},
        {"notifyclientupdated clid=17 player_title=Two,\\slive", "Two, live"},
        {"notifymusicstatus bot_id=70 song_id=1 song_url=http:\\/\\/a song_title=One", "One"},
        {"notifyclientupdated clid=17 song_id=2", "http://b"}};
    // The order of the rows matters, because each starts from the track that the row before has
    // left. The last row, for example, names only song 2, so the title "Two, live" must give way
    // to the URL from the playlist.
    for (auto& [told, title] : news) {
        hear(told);
        EXPECT_EQ(bot()["currentTrack"], title) << told;
    }
    // The thumbnail came with the third row and must not outlive its track.
    EXPECT_FALSE(bot().contains("thumbnailUrl"));

    // Client 18 exists but is no bot. The others are not plain positive numbers, or do not fit
    // into an integer. The answer is null and not an error.
    for (auto nobody : {"18", "u-18", "u-", "", "-17", "u-+17", "17a", "99999999999999999999"})
        EXPECT_EQ(ask("connection:get-bot-info", nobody), Json()) << nobody;
    hear("notifyclientleftview clid=17");
    EXPECT_EQ(bot(), nullptr);
}

TEST_F(BotsTest, APersonWhoGetsTheIdOfABotIsNoBot) {
    // The program no longer sees this channel, so it gets no event when the bot leaves. The server
    // can then give number 17 to somebody else, and the old data of the bot must not stick to that
    // person.
    hear("notifychannelunsubscribed cid=1");
    hear("notifycliententerview clid=17 cid=1 client_nickname=Ben client_database_id=72");
    EXPECT_EQ(bot(), nullptr);
}

TEST_F(BotsTest, RequestsBecomeCommands) {
    // These two commands need a reply with an id in it. For the others, the empty success is
    // enough.
    replies = {{"playlistcreate", std::vector<PropertyMap>{{{"playlist_id", "9"}}}},
               {"clientgetdbidfromuid", std::vector<PropertyMap>{{{"cldbid", "12"}}}}};
    // Seeking sends the distance from the current place, which is 0 here, and rounds halves away
    // from zero: 2.5 becomes 3 units forward, -2.5 becomes 3 units back, and 0.4 becomes 0, so
    // nothing is sent. A volume of 900 is capped at 2.00. A permission value of 75.9 is cut to 75,
    // and a missing value deletes the permission.
    struct Case {
        const char* channel;
        Json payload;
        // The commands must match exactly and in this order. For a file song, the path and the
        // name are escaped once inside the URL, and then the URL is escaped again as a parameter,
        // which explains the many backslashes. In edit-settings, a blank name and a
        // `channelCommander` that is 1 instead of true are left out.
        std::vector<std::string> sent;
    };
    // The program also sends commands that only read the bot's state. `sent` does not contain them.
    const Case cases[] = {
        {"create", {{"channelId", "ch-3"}}, {"musicbotcreate cid=3"}},
        {"delete", {{"botId", "17"}}, {"musicbotdelete bot_id=70"}},
        {"rename", {{"botId", "17"}, {"name", " DJ"}}, {"clientedit clid=17 client_nickname=\\sDJ"}},
        {"player-action",
         {{"botId", "u-17"}, {"action", "previous"}},
         {"musicbotplayeraction bot_id=70 action=4"}},
        {"seek", {{"botId", "17"}, {"position", 2.5}}, {"musicbotplayeraction bot_id=70 action=5 units=3"}},
        {"seek", {{"botId", "17"}, {"position", -2.5}}, {"musicbotplayeraction bot_id=70 action=6 units=3"}},
        {"seek", {{"botId", "17"}, {"position", 0.4}}, {}},
        {"set-volume", {{"botId", "17"}, {"volume", 50}}, {"clientedit clid=17 player_volume=0.50"}},
        {"set-volume", {{"botId", "17"}, {"volume", 900}}, {"clientedit clid=17 player_volume=2.00"}},
        {"select-track",
         {{"botId", "17"}, {"trackId", "7"}},
         {"playlistsongsetcurrent playlist_id=5 song_id=7", "musicbotplayeraction bot_id=70 action=1"}},
        {"edit-settings",
         {{"botId", "17"},
          {"name", " "},
          {"channelCommander", 1},
          {"deletePlayed", false},
          {"replayMode", 9}},
         {"playlistedit playlist_id=5 playlist_replay_mode=9 playlist_flag_delete_played=0"}},
        {"edit-settings",
         {{"botId", "17"}, {"name", " DJ "}, {"notifySongChange", true}},
         {"clientedit clid=17 client_nickname=DJ client_flag_notify_song_change=1"}},
        {"playlist-create", nullptr, {"playlistcreate"}},
        {"playlist-edit", {{"playlistId", 4}, {"title", ""}}, {"playlistedit playlist_id=4 playlist_title"}},
        {"playlist-delete", {{"playlistId", "4"}}, {"playlistdelete playlist_id=4"}},
        {"add-song",
         {{"botId", "17"}, {"url", "http://a"}},
         {"playlistsongadd playlist_id=5 url=http:\\/\\/a type=url"}},
        {"add-file-song",
         {{"botId", "17"}, {"channelId", 3}, {"path", "my music"}, {"name", "a b"}},
         {"playlistsongadd playlist_id=5 url=cid=3\\spath=\\\\\\/my\\\\smusic\\sname=a\\\\sb type=channel"}},
        {"remove-song", {{"botId", "17"}, {"songId", 7}}, {"playlistsongremove playlist_id=5 song_id=7"}},
        {"set-permission",
         {{"botId", "17"}, {"permission", "i_x"}, {"value", 75.9}},
         {"playlistaddperm playlist_id=5 permsid=i_x permvalue=75 permskip=0 permnegated=0"}},
        {"playlist-set-permission",
         {{"playlistId", 4}, {"clientDatabaseId", 12}, {"permission", "i_x"}},
         {"playlistclientdelperm playlist_id=4 cldbid=12 permsid=i_x"}},
        {"get-permissions",
         {{"botId", "17"}, {"client", "uid="}},
         {"playlistpermlist playlist_id=5",
          "clientgetdbidfromuid cluid=uid=", "playlistclientpermlist playlist_id=5 cldbid=12"}},
    };
    for (auto& [channel, payload, sent] : cases) {
        // The commands of the previous row must not count for this one.
        commands.clear();
        EXPECT_TRUE(ask(std::string("bot:") + channel, payload)) << channel;
        std::erase_if(commands, [](auto& text) {
            return text.starts_with("clientinfo") || text.starts_with("musicbotsetsubscription") ||
                   text.starts_with("musicbotplayerinfo") || text.starts_with("playlistsetsubscription") ||
                   text.starts_with("playlistsonglist");
        });
        EXPECT_EQ(commands, sent) << channel;
    }
}

TEST_F(BotsTest, TwoQuickJumpsWithinASongLeadToTheSecondPlace) {
    // The place of the fake bot in the song. Both jumps lead forward, so the server only has to
    // add the units.
    int place = 0;
    auto answer = [&](std::shared_ptr<Request> request) -> Task<> {
        // The delay leaves time for the second jump to begin before the first one is finished.
        co_await runtime.sleep_for(milliseconds(50));
        // The place is told before the reply, so the program knows it when its question is
        // answered.
        if (request->command == "musicbotplayerinfo")
            hear("notifymusicplayerinfo bot_id=70 player_replay_index=" + std::to_string(place));
        for (auto& [name, value] : request->params)
            if (name == "units") place += std::stoi(value);
        request->reply.send(std::vector<PropertyMap>());
        co_return Result<>();
    };
    // The tab's commands are read here directly, because `server` has to return its reply at once
    // and could not delay it.
    tab->outgoing.set_reader([&](Outgoing item) {
        if (auto* request = std::get_if<Request>(&item))
            runtime.spawn(answer(std::make_shared<Request>(std::move(*request))));
    });
    // Both requests are started before the runtime runs, so they overlap. With `ask`, the second
    // would begin only after the answer to the first.
    for (int position : {6, 12})
        runtime.spawn([this, position]() -> Task<> {
            CO_TRY(co_await router.dispatch("bot:seek", {{"botId", "17"}, {"position", position}}, "main"));
            co_return Result<>();
        });
    runtime.run_for(minutes(1));
    // The first jump goes from 0 to 6, and the second must measure from 6 and add 6 more. If both
    // measured from 0, the bot would end at 6 + 12 = 18.
    EXPECT_EQ(place, 12);
}

TEST_F(BotsTest, WhatMakesNoSenseIsNotSent) {
    // Values must have the exact form: "Play" with a capital letter and the position "7" as text
    // are refused. A `trackId` of 0 is an error even if a valid `songId` stands beside it.
    const std::tuple<const char*, Json, const char*> cases[] = {
        {"create", {{"channelId", "x"}}, "Ungültiger Channel"},
        {"rename", {{"botId", "17"}}, "Name fehlt"},
        {"player-action", {{"botId", "17"}, {"action", "Play"}}, "Ungültige Bot-Aktion"},
        {"seek", {{"botId", "17"}, {"position", "7"}}, "Ungültige Position"},
        {"set-volume", {{"botId", "17"}}, "Ungültige Lautstärke"},
        {"select-track", {{"botId", "17"}, {"trackId", 0}}, "Ungültiger Titel"},
        {"remove-song", {{"botId", "17"}, {"trackId", 0}, {"songId", 5}}, "Ungültiger Titel"},
        {"playlist-info", {{"playlistId", 0}}, "Ungültige Playlist"},
        {"playlist-set-permission", {{"playlistId", 4}}, "Berechtigung fehlt"},
        {"add-song", {{"botId", "17"}}, "URL fehlt"},
        {"add-file-song", {{"botId", "17"}}, "Dateiname fehlt"},
        {"delete", {{"botId", "18"}}, "MusicBot nicht gefunden"},
    };
    for (auto& [channel, payload, error] : cases) {
        auto answer = ask(std::string("bot:") + channel, payload);
        // An unexpected success gives an empty text, which differs from all the messages above, so
        // the test fails.
        EXPECT_EQ(answer ? "" : answer.error().text, error);
    }
    // Only the request for client 18 reaches the server: the program asks about this client before
    // it says that there is no such bot. The other requests are refused without a command.
    EXPECT_THAT(commands, ElementsAre("clientinfo clid=18"));
}

TEST_F(BotsTest, AListOfSongsIsLoadedOnceAndTheOldOneStaysUntilItIsThere) {
    // The songs arrive as an event before the reply to playlistsonglist. The second title hides a
    // character that reverses the direction of text, and pages must get "Two" without it.
    news = {{"playlistsonglist",
             "notifyplaylistsonglist playlist_id=5 song_id=1 song_title=One|song_id=2 song_title=T\u202ewo"}};
    ASSERT_TRUE(ask("connection:load-bot-info", "17"));
    EXPECT_THAT(commands, ElementsAre("clientinfo clid=17", "musicbotsetsubscription bot_id=70",
                                      "musicbotplayerinfo bot_id=70", "playlistsetsubscription playlist_id=5",
                                      "playlistsonglist playlist_id=5 extract-metadata=1"));
    EXPECT_THAT(songs(), ElementsAre("One", "Two"));

    commands.clear();
    ASSERT_TRUE(ask("connection:load-bot-info", "17"));
    // To load the bot's data, the program sends three commands to the server. None of them requests the list
    // of songs, because the program already knows the songs.
    EXPECT_EQ(commands.size(), 3);

    hear("notifyplaylistsongadd playlist_id=5 song_id=3 song_title=Three");
    hear("notifyplaylistsongremove playlist_id=5 song_id=1");
    EXPECT_THAT(songs(), ElementsAre("Two", "Three"));

    // Pages ask for the bot's state every second, and send the version of their playlist. The answer contains
    // the songs only if they have changed.
    auto version = bot()["playlistVersion"];
    // The version stays the one from before, however often this is called. The first call
    // therefore finds nothing new, and the call after the removal gets the songs.
    auto ask_again = [&] {
        return ask("connection:get-bot-info", {{"botId", "17"}, {"playlistVersion", version}}).value();
    };
    EXPECT_FALSE(ask_again().contains("playlist"));
    hear("notifyplaylistsongremove playlist_id=5 song_id=3");
    EXPECT_EQ(ask_again()["playlist"].size(), 1);
    // This brings back the list of two songs that the next part compares with.
    hear("notifyplaylistsongadd playlist_id=5 song_id=3 song_title=Three");

    // While the program loads a new playlist, pages still see the old one. They also keep it if the server
    // refuses to send the new one.
    news = {{"playlistsongadd", ""}};
    std::vector<std::string> meanwhile;
    // The server tells a part of the new list, looks at what pages would see at that moment, and
    // then refuses the command. The state is built straight from the cache, in the middle of the
    // running request.
    server = [&](const Request& request) -> CommandReply {
        if (request.command != "playlistsonglist") return std::vector<PropertyMap>();
        hear("notifyplaylistsonglist playlist_id=5 song_id=2 song_title=Two");
        for (auto& song : build_bot_state(tab->of_login<BotCache>(), bot_client(*tab, 17), "17")["playlist"])
            meanwhile.push_back(song["title"]);
        return std::unexpected(Error{"insufficient client permissions", 2568});
    };
    ASSERT_TRUE(ask("bot:add-song", {{"botId", "17"}, {"url", "x"}}));
    EXPECT_THAT(meanwhile, ElementsAre("Two", "Three"));
    // The song that was told before the refusal must not replace the old list.
    EXPECT_THAT(songs(), ElementsAre("Two", "Three"));
    std::vector<std::string> log;
    for (auto& line : events_named("connection:on-event-log")) log.push_back(line["text"]);
    EXPECT_THAT(log, Contains("Playlist konnte nicht geladen werden: insufficient client permissions"));

    // The log lines of the refused load are removed, so that the count below covers only the next
    // request.
    emitted.clear();
    // The server reports an empty playlist as an error with the code 1281. The program must treat
    // it as a list without songs: the old songs go, and no failure is logged.
    server = [](const Request& request) -> CommandReply {
        if (request.command != "playlistsonglist") return std::vector<PropertyMap>();
        return std::unexpected(Error{"database empty result set", 1281});
    };
    ASSERT_TRUE(ask("bot:add-song", {{"botId", "17"}, {"url", "x"}}));
    EXPECT_THAT(songs(), IsEmpty());
    EXPECT_EQ(events_named("connection:on-event-log").size(), 1) << "only that there is a new song";

    hear("notifyplaylistsongadd playlist_id=5 song_id=4");
    ASSERT_TRUE(ask("bot:playlist-delete", {{"playlistId", 5}}));
    EXPECT_THAT(songs(), IsEmpty());
    hear("notifyplaylistsongadd playlist_id=5 song_id=4");
    // This message begins a new login, and songs from the time before it must not remain.
    hear("initserver");
    EXPECT_THAT(songs(), IsEmpty());
}

// Pages ask every second and get the whole playlist whenever a song has changed, so its size is limited.
TEST_F(BotsTest, PagesGetNoMoreOfAPlaylistThanTheyCanTakeIn) {
    // Each song has 1900 letters of title and as many of URL. 1500 songs make 5.7 million letters,
    // so the answer has to leave some out, but it must still hold more than 500.
    const std::string text(1900, 'x');
    for (int i = 1; i <= 1500; ++i)
        hear("notifyplaylistsongadd playlist_id=5 song_id=" + std::to_string(i) + " song_title=" + text +
             " song_url=" + text);
    EXPECT_GT(songs().size(), 500u);
    EXPECT_LT(json_text(bot()).size(), 3'000'000u);
}

TEST_F(BotsTest, AServerThatNeverStopsTellingDoesNotFillTheMemory) {
    auto& cache = tab->of_login<BotCache>();
    for (int i = 0; i < 1000; ++i) {
        auto key = "x" + std::to_string(i);
        hear("notifymusicplayerinfo bot_id=70 " + key);
        hear("notifyclientupdated clid=17 " + key);
    }
    // Each round brought a key that was new to both tables. Players are found by the database id
    // 70, and clients by the client id 17, and each table must stop growing on its own.
    EXPECT_LT(cache.players[70].size(), 300);
    EXPECT_LT(cache.clients[17].size(), 300);
    // The limit counts the songs of all playlists together. Playlist 6 has used it up, so the
    // first song of playlist 5 is not stored.
    cache.songs[6].resize(20'000);
    hear("notifyplaylistsongadd playlist_id=5 song_id=1");
    EXPECT_THAT(songs(), IsEmpty());
}

}  // namespace
}  // namespace kq
