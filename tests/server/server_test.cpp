/*
 * Checks the test server from the outside: headless clients join it, send text commands or voice,
 * and the tests compare the events that come back. Most tests run on a simulated clock, so nothing
 * arrives until run_for advances the time, and a check has to follow a run_for. Reading events
 * with heard() also removes them, so each check sees only what came since the previous one. The
 * file transfer test uses real sockets and real time instead, and the speech test needs no server
 * at all. Ids in the expectations follow from the order in which clients join and things are
 * created.
 */
#include <opus/opus.h>

#include <array>
#include <cmath>

#include "protocol/password.h"
#include "server/made_up_people.h"
#include "server/server_fixture.h"
#include "server/speech.h"
#include "support/real_time.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

using testing::Contains;
using testing::ElementsAre;

TEST_F(ServerTest, ShowsTheChannelsAndWhoIsThere) {
    auto server = TestServer::start(runtime);
    // Each join runs the clock for a second, so Ann is already there when Bob enters. She
    // therefore sees her own entry first and then his.
    auto ann = join(*server, "Ann"), bob = join(*server, "Bob", {{"client_default_channel", "Games/Chess"}});
    EXPECT_THAT(heard(*ann, "error", "msg"), ElementsAre("ok"));
    EXPECT_THAT(heard(*ann, "notifycliententerview", "client_nickname"), ElementsAre("Ann", "Bob"));
    ann->send("channellist return_code=7");
    ann->send("clientlist -uid");
    runtime.run_for(1s);
    EXPECT_THAT(heard(*ann, "channellist", "channel_name"),
                ElementsAre("Lobby", "Games", "Chess", "Quiet corner"));
    // Ann is in the default channel 1. Bob asked for the path "Games/Chess", which leads to the
    // subchannel with the id 3.
    EXPECT_THAT(heard(*ann, "clientlist", "cid"), ElementsAre("1", "3"));
    // Both commands end with an "error" event, even on success. It repeats the return code of the
    // first command, and the second command had none, so its text is empty.
    EXPECT_THAT(heard(*ann, "error", "return_code"), ElementsAre("7", ""));
}

TEST_F(ServerTest, PassesOnMovesMessagesPokesAndKicks) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann"), bob = join(*server, "Bob"), cleo = join(*server, "Cleo");
    auto bobs_id = std::to_string(bob->id);
    ann->send("sendtextmessage targetmode=1 target=" + bobs_id + " msg=psst");
    // The move has to come before the channel message. Otherwise Bob would still be in channel 1
    // and would hear "hi" as well as "psst".
    ann->send("clientmove clid=" + bobs_id + " cid=4");
    ann->send("sendtextmessage targetmode=2 target=1 msg=hi");
    // The C++ text "\\s" puts a backslash and an "s" into the command. That is the protocol's
    // escape for a space, so Bob hears "wake up".
    ann->send("clientpoke clid=" + bobs_id + " msg=wake\\sup");
    ann->send("clientkick clid=" + bobs_id + " reasonid=5 reasonmsg=out");
    runtime.run_for(1s);
    EXPECT_THAT(heard(*bob, "notifytextmessage", "msg"), ElementsAre("psst"));
    // The sender gets a copy of her own messages, so Ann hears both the private one and the one
    // for the channel.
    EXPECT_THAT(heard(*ann, "notifytextmessage", "msg"), ElementsAre("psst", "hi"));
    EXPECT_THAT(heard(*cleo, "notifytextmessage", "msg"), ElementsAre("hi"));
    EXPECT_THAT(heard(*cleo, "notifyclientmoved", "ctid"), ElementsAre("4"));
    EXPECT_THAT(heard(*bob, "notifyclientpoke", "msg"), ElementsAre("wake up"));
    // Bob is told about his own removal, with the reason, before his connection ends. Ann's
    // connection must not be affected.
    EXPECT_THAT(heard(*bob, "notifyclientleftview", "reasonmsg"), ElementsAre("out"));
    EXPECT_TRUE(bob->end);
    EXPECT_FALSE(ann->end);
}

TEST_F(ServerTest, RefusesClientsThatMayNotEnter) {
    // With room for a single client, this setup also shows that refused clients take up no place:
    // two are turned away before Ann gets in.
    auto server =
        TestServer::start(runtime, {{"password", "secret"}, {"maxClients", 1}, {"securityLevel", 10}});
    auto strong = *raise_security_level(make_identity(), 10, {});
    // The security level depends on the key offset. Counting the offset up until the level falls
    // below 10 gives a weak identity with the same key as the strong one.
    Identity weak = strong;
    while (security_level(weak) >= 10) ++weak.key_offset;
    Parameters password{{"client_server_password", hash_password("secret")}};
    // The password is right here, so the weak identity is the only reason for a refusal. The next
    // attempt turns this around: a strong identity without a password.
    EXPECT_THAT(heard(*join(*server, "Ann", password, weak), "error", "id"), ElementsAre("519"));
    EXPECT_THAT(heard(*join(*server, "Ann", {}, strong), "error", "msg"),
                ElementsAre("invalid server password"));
    auto ann = join(*server, "Ann", password, strong);
    EXPECT_THAT(heard(*ann, "error", "id"), ElementsAre("0"));
    EXPECT_THAT(heard(*join(*server, "Bob", password, strong), "error", "msg"),
                ElementsAre("server is full"));
    // The ban also removes Ann from the server. Her next attempt must fail because of the ban and
    // no longer because the server is full.
    ann->send("banclient clid=" + std::to_string(ann->id) + " time=60 banreason=so");
    runtime.run_for(1s);
    EXPECT_THAT(heard(*join(*server, "Ann", password, strong), "error", "msg"),
                ElementsAre("connection failed, you are banned"));
    // The ban lasts 60 seconds. One second after the command, one second in join and this minute
    // make 62, so it has run out when Ann tries again.
    runtime.run_for(1min);
    EXPECT_THAT(heard(*join(*server, "Ann", password, strong), "error", "id"), ElementsAre("0"));
}

TEST_F(ServerTest, TakesNewSettingsThatMakeSense) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann");
    // Drops the "ok" of the login, so that the list of errors below starts with the first change.
    ann->heard.clear();
    // A name that is only a space, a number that is none, a property that clients may not change
    // and an unknown one: each has to be refused without changing the server.
    for (auto change : {"name=\\s", "maxclients=many", "version=2", "nonsense=1"})
        ann->send("serveredit virtualserver_" + std::string(change));
    // Another channel already has the name "Games", so this gives the error 771.
    ann->send("channeledit cid=1 channel_name=Games");
    ann->send("serveredit virtualserver_password=open\\ssesame");
    runtime.run_for(1s);
    EXPECT_THAT(heard(*ann, "error", "id"), ElementsAre("1541", "1538", "1538", "1538", "771", "0"));
    // There is one event for six commands, because refused changes are not announced. Clients
    // learn that there is a password, by the flag.
    EXPECT_THAT(heard(*ann, "notifyserveredited", "virtualserver_flag_password"), ElementsAre("1"));
    EXPECT_THAT(heard(*join(*server, "Bob"), "error", "id"), ElementsAre("520"));
    // The password was sent with an escaped space. The hash must be made from the unescaped text,
    // or the two would not match.
    EXPECT_THAT(heard(*join(*server, "Bob", {{"client_server_password", hash_password("open sesame")}}),
                      "error", "id"),
                ElementsAre("0"));
}

TEST_F(ServerTest, RefusesWhatItIsToldToRefuse) {
    // The settings can name commands to refuse, together with the error that the client gets. The
    // "permission" of the setting comes back as "failed_permid".
    auto server = TestServer::start(
        runtime, *parse_json(R"({"refusals": {"clientpoke": {"id": 2568, "text": "no", "permission": 9}}})"));
    auto ann = join(*server, "Ann");
    ann->heard.clear();
    // Ann is the first client on this server, so her id is 1 and she pokes herself.
    ann->send("clientpoke clid=1");
    runtime.run_for(1s);
    EXPECT_THAT(heard(*ann, "error", "failed_permid"), ElementsAre("9"));
}

TEST_F(ServerTest, KeepsWhatAdministratorsWrite) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann");
    // Sends one command, waits a second and returns the property `key` of the events named
    // `answer`. It clears older events first, so they cannot pass for the answer. Calls that are
    // made only for their effect pass empty texts and ignore the result.
    auto ask = [&](std::string_view command, std::string_view answer, const char* key) {
        ann->heard.clear();
        ann->send(command);
        runtime.run_for(1s);
        return heard(*ann, answer, key);
    };
    // An empty list is reported as the error 1281 and not as an answer without rows.
    EXPECT_THAT(ask("banlist", "error", "id"), ElementsAre("1281"));
    // This ban lasts 60 seconds of simulated time. Each call of `ask` takes one, so the ban is
    // still in force when the list is read.
    ask("banadd ip=10.0.0.1 banreason=so time=60", "", "");
    ask("banadd name=Bob", "", "");
    EXPECT_THAT(ask("banlist", "notifybanlist", "banid"), ElementsAre("1", "2"));
    ask("bandel banid=1", "", "");
    // The first ban had no name and the second has "Bob", so this shows that the right one was
    // deleted.
    EXPECT_THAT(ask("banlist", "notifybanlist", "name"), ElementsAre("Bob"));

    // The key grants the server group 7. It works once: the second use finds no such key.
    auto key = ask("tokenadd tokentype=0 tokenid1=7 tokenid2=0", "notifytokenadd", "token");
    ASSERT_EQ(key.size(), 1u);
    EXPECT_THAT(ask("tokenuse token=" + key[0], "notifyservergroupclientadded", "sgid"), ElementsAre("7"));
    EXPECT_THAT(ask("tokenuse token=" + key[0], "error", "msg"), ElementsAre("token unknown"));
    EXPECT_THAT(ask("whoami", "whoami", "client_nickname"), ElementsAre("Ann"));
    EXPECT_THAT(ask("nonsense", "error", "msg"), ElementsAre("command not found"));
}

TEST_F(ServerTest, AnswersWhatWindowsAsk) {
    auto server = TestServer::start(runtime, {{"channels", {{{"name", "Hall"}, {"description", "Wide"}}}}});
    auto ann = join(*server, "Ann");
    // The unique id has to be escaped before it goes into a command, because it can contain
    // characters with a special meaning there.
    auto uid = escape_value(server->author(ann->id)["uid"]);
    struct Case {
        std::string command;
        // The expected answer: `answer` is the name of the event. In its last row, the property `key` has
        // this `value`.
        const char *answer, *key, *value;
    };
    // The cases share one server and build on each other, so their order matters. The history
    // finds the "hi" of the message before it. The new group gets the id 9, is renamed and copied
    // to 10, and after the deletion of 10 the last one is 9 again. The directory "a" is created,
    // renamed to "b" and then listed. A new case that adds groups, files or messages can change
    // the results of later ones.
    const Case cases[] = {
        {"channelinfo cid=1", "notifychannelinfo", "channel_name", "Hall"},
        {"channelgetdescription cid=1", "notifychanneldescription", "channel_description", "Wide"},
        {"clientinfo clid=1", "notifyclientinfo", "client_nickname", "Ann"},
        {"clientinfo clid=9", "error", "id", "512"},
        {"getconnectioninfo clid=1", "notifyconnectioninfo", "connection_client_ip", "127.0.0.1"},
        {"serverrequestconnectioninfo", "notifyserverconnectioninfo", "connection_packetloss_total",
         "0.0000"},
        {"clientdblist start=0 duration=5", "notifyclientdblist", "name", "Ann"},
        {"clientdblist start=1", "error", "id", "1281"},
        {"clientdbfind pattern=%aN%", "notifyclientdbfind", "cldbid", "1"},
        {"clientdbinfo cldbid=1", "notifyclientdbinfo", "name", "Ann"},
        {"clientgetdbidfromuid cluid=" + uid, "notifyclientdbidfromuid", "cldbid", "1"},
        {"clientgetnamefromuid cluid=" + uid, "notifyclientnamefromuid", "name", "Ann"},
        {"sendtextmessage targetmode=2 msg=hi", "notifytextmessage", "msg", "hi"},
        {"conversationhistory cid=1", "notifyconversationhistory", "msg", "hi"},
        {"clientchatcomposing clid=1", "notifyclientchatcomposing", "clid", "1"},
        // the server sends "plugincmd" only to other clients
        {"plugincmd name=p data=d targetmode=0", "notifyplugincmd", "data", "no answer"},
        {"servergroupadd name=New", "notifyservergrouplist", "sgid", "9"},
        {"servergrouprename sgid=9 name=Old", "notifyservergrouplist", "name", "Old"},
        {"servergroupcopy ssgid=9 tsgid=0 name=Twin", "notifyservergrouplist", "name", "Twin"},
        {"servergroupdel sgid=10", "notifyservergrouplist", "sgid", "9"},
        {"channelgroupadd name=Hosts", "notifychannelgrouplist", "name", "Hosts"},
        {"servergroupclientlist sgid=6", "notifyservergroupclientlist", "name", "Ann"},
        {"permissionlist", "notifypermissionlist", "group_id_end", "160"},
        {"permget permsid=i_channel_max_depth", "permget", "permvalue", "10"},
        {"permidgetbyname permsid=nothing", "error", "id", "2561"},
        {"ftcreatedir cid=1 dirname=\\/a", "error", "id", "0"},
        {"ftrenamefile cid=1 oldname=\\/a newname=\\/b", "error", "id", "0"},
        {"ftgetfilelist cid=1 path=\\/", "notifyfilelist", "name", "b"},
    };
    for (auto& [command, answer, key, value] : cases) {
        ann->heard.clear();
        ann->send(command);
        runtime.run_for(1s);
        // Lists also contain what was there before, such as the built-in groups, so only the last
        // row is compared. If there is no row at all, the text "no answer" takes its place, which
        // is what the case "plugincmd" expects.
        auto rows = heard(*ann, answer, key);
        EXPECT_EQ(rows.empty() ? "no answer" : rows.back(), value) << command;
    }
}

// Clients use the return code to distinguish an answer from an event. So each row of an answer needs the
// return code.
TEST_F(ServerTest, EveryRowOfAnAnswerCarriesTheReturnCode) {
    auto server = TestServer::start(runtime);
    ASSERT_TRUE(server->listen());
    auto ann = join(*server, "Ann");
    // These four commands create what the commands below ask about: a bot, a message that Ann
    // sends to herself, a key and a directory.
    ann->send("musicbotcreate cid=1");
    auto uid = escape_value(server->author(ann->id)["uid"]);
    ann->send("messageadd subject=s message=m cluid=" + uid);
    ann->send("tokenadd tokentype=0 tokenid1=6");
    ann->send("ftcreatedir cid=1 dirname=\\/a");
    runtime.run_for(1s);
    // Ann's own entry is still among her events, because nothing has read them since she joined.
    // The bot came later, so its row is the last one.
    auto bot = heard(*ann, "notifycliententerview", "client_database_id").back();
    // Puts the file directly into channel 1, so that "ftinitdownload" finds one without a real
    // upload.
    server->files.put(1, "/f", "bytes");
    // Ids that are known only at run time. A command below that ends with one of these texts gets
    // the value appended: "messageget msgid=" becomes "messageget msgid=1" if the id is 1.
    const std::pair<const char*, std::string> endings[] = {
        {"cluid=", uid},
        {"bot_id=", bot},
        {"msgid=", text_of(server->records.lists["messages"].at(0), "msgid")},
        {"token=", heard(*ann, "notifytokenadd", "token").at(0)}};
    for (std::string command :
         {"channelgetdescription cid=1", "clientgetnamefromuid cluid=", "ftgetfilelist cid=1 path=\\/",
          "ftinitdownload cid=1 path=\\/ name=f", "ftinitupload cid=1 path=\\/ name=g size=1",
          "getconnectioninfo clid=1", "messageget msgid=", "musicbotplayerinfo bot_id=", "playlistcreate",
          "querycreate client_login_name=q", "servergetvariables", "serverrequestconnectioninfo",
          "tokenactionlist token="}) {
        for (auto& [ending, value] : endings)
            if (command.ends_with(ending)) command += value;
        ann->heard.clear();
        ann->send(command + " return_code=7");
        runtime.run_for(1s);
        // Rows named "error" do not count here. They carry the return code even if a command has
        // no other answer.
        EXPECT_GE(
            std::ranges::count_if(
                ann->heard,
                [](auto& row) { return row.name != "error" && text_of(row.params, "return_code") == "7"; }),
            1)
            << command;
        // The result of the command comes after its rows, so the last event has to be the "error"
        // with the id 0.
        EXPECT_EQ(text_of(ann->heard.back().params, "id"), "0") << command;
    }
}

TEST_F(ServerTest, CarriesVoiceToTheChannelAndWhispersToTheirTargets) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann"), bob = join(*server, "Bob"),
         cleo = join(*server, "Cleo", {{"client_default_channel", "/4"}});
    std::string course;
    // `name` is captured by value, because it ends with each turn of the loop. The other variables
    // outlive the run and are shared, so `course` collects who heard what, in the order of
    // arrival.
    for (auto& [client, name] : {std::pair(ann, 'a'), {bob, 'b'}, {cleo, 'c'}})
        client->on_voice = [&, name](const VoicePacket& voice) {
            EXPECT_EQ(voice.client_id, ann->id);
            course += name + voice.payload;
        };
    ann->speak("1");
    // The first list holds channel ids. The whisper reaches Cleo in channel 4 and leaves out Bob,
    // although he is in the same channel as Ann.
    ann->speak("2", WhisperTargets{{4}, {}});
    runtime.run_for(1s);
    // Bob hears "1" and Cleo hears "2". An "a" in the text would mean that Ann hears herself.
    EXPECT_EQ(course, "b1c2");
}

TEST_F(ServerTest, ShowsThePeopleOfSubscribedChannels) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann"), bob = join(*server, "Bob"),
         cleo = join(*server, "Cleo", {{"client_default_channel", "4"}});
    // Clients move themselves. Their ids are 1 for Ann, 2 for Bob and 3 for Cleo, in the order of
    // joining.
    auto go = [&](auto& client, const char* channel) {
        client->send("clientmove clid=" + std::to_string(client->id) + " cid=" + channel);
    };
    // Returns what Ann has heard about people and channels, as a short text.
    auto news = [&] {
        runtime.run_for(1s);
        std::string line;
        // The exchange leaves an empty list behind, so the next call reports only newer events.
        // Events about a person are written with the client id and events about a channel with the
        // channel id: "+3" means that Cleo has appeared, "hide 3" that channel 3 is no longer
        // visible.
        for (auto& [name, params] : std::exchange(ann->heard, {}))
            for (auto [known, word] : {std::pair("notifycliententerview", "+"),
                                       {"notifyclientleftview", "-"},
                                       {"notifyclientmoved", ">"},
                                       {"notifychannelsubscribed", "see "},
                                       {"notifychannelunsubscribed", "hide "}})
                if (name == known)
                    line += word + text_of(params, params.contains("clid") ? "clid" : "cid") + " ";
        return line;
    };
    // Throws away what came with the logins.
    news();
    ann->send("channelunsubscribeall");
    // Channel 1 is missing here, because Ann is in it and keeps seeing her own channel.
    EXPECT_EQ(news(), "hide 2 hide 3 hide 4 ");
    go(cleo, "3");
    // Cleo moves between two channels that Ann cannot see, so Ann must hear nothing.
    EXPECT_EQ(news(), "");
    go(bob, "2");
    go(cleo, "1");
    // For Ann, a move from a visible channel to a hidden one looks like leaving, and the opposite
    // direction looks like entering.
    EXPECT_EQ(news(), "-2 +3 ");
    go(ann, "2");
    // Ann sees Bob in the new channel, then her own move, and then loses the old channel. Cleo was
    // in it but gets no "-3": "hide 1" covers everyone there.
    EXPECT_EQ(news(), "+2 >1 hide 1 ");
    ann->send("channelsubscribe cid=1");
    EXPECT_EQ(news(), "see 1 +3 ");
    // There is no channel 9, so this adds nothing to the news. The next command reports only
    // channels 3 and 4, because 1 is already subscribed and 2 is Ann's own.
    ann->send("channelsubscribe cid=9");
    ann->send("channelsubscribeall");
    EXPECT_EQ(news(), "see 3 see 4 ");
}

TEST_F(ServerTest, KeepsConversationsUntilTheyAreDeleted) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann");
    for (auto text : {"one", "two", "three"})
        ann->send("sendtextmessage targetmode=3 msg=" + std::string(text));
    runtime.run_for(1s);
    // The timestamps serve as the names of the messages. The test needs them to differ, although
    // the three messages are sent at once: with equal times, the deletion below could hit another
    // message.
    auto times = heard(*ann, "notifytextmessage", "timestamp");
    ann->send("conversationhistory cid=0 message_count=2");
    runtime.run_for(1s);
    // A count of 2 selects the newest two messages, but they arrive with the older one first.
    EXPECT_THAT(heard(*ann, "notifyconversationhistory", "timestamp"), ElementsAre(times.at(1), times.at(2)));
    // The range covers "one" and "two", and the limit allows one deletion. It starts with the
    // newest message in the range, so "two" goes and "one" stays. Messages for the whole server
    // belong to the channel id 0.
    ann->send("conversationmessagedelete cid=0 timestamp_begin=0 timestamp_end=" + times.at(1) + " limit=1");
    ann->send("conversationhistory cid=0");
    runtime.run_for(1s);
    EXPECT_THAT(heard(*ann, "notifyconversationhistory", "msg"), ElementsAre("one", "three"));
}

TEST_F(ServerTest, EchoRepeatsASentence) {
    auto server = TestServer::start(runtime);
    auto echo = add_echo(runtime, *server);
    auto ann = join(*server, "Ann");
    std::string course;
    // An empty payload marks the end of speech and is written as a dot.
    ann->on_voice = [&](const VoicePacket& voice) { course += voice.payload.empty() ? "." : voice.payload; };
    runtime.spawn(ann->speak({"a", "b", "c"}));
    ann->send("sendtextmessage targetmode=1 target=" + std::to_string(echo->id) + " msg=hello");
    // The pause is short enough that the echo treats both parts as one speech. That is why the
    // expected text has a single dot, at its very end.
    runtime.run_for(900ms);
    runtime.spawn(ann->speak({"d", "e", "f"}));  // the next sentence, after a breath
    runtime.run_for(2s);
    EXPECT_EQ(course, "abcdef.");
    // The first "hello" is the copy that the sender gets, the second one is the reply of the echo.
    EXPECT_THAT(heard(*ann, "notifytextmessage", "msg"), ElementsAre("hello", "hello"));
}

TEST_F(ServerTest, MusicBotsPlayTheirPlaylist) {
    auto server = TestServer::start(runtime);
    auto ann = join(*server, "Ann"), bob = join(*server, "Bob");
    int frames = 0;
    ann->on_voice = [&](const VoicePacket& voice) {
        // Counts only music frames with sound in them. A frame lasts 20 ms, so a second of music
        // adds 50.
        frames += voice.codec == Codec::opus_music && !voice.payload.empty();
    };
    bob->send("musicbotcreate cid=1");  // Bob is a guest and has no right to create a bot
    runtime.run_for(1s);
    // The list also has the successful login, so the test looks for the refusal anywhere in it.
    EXPECT_THAT(heard(*bob, "error", "id"), Contains("2568"));
    ann->heard.clear();
    ann->send("musicbotcreate cid=1");
    runtime.run_for(1s);
    auto bot = heard(*ann, "notifycliententerview", "client_database_id").at(0);
    auto playlist = heard(*ann, "notifyplaylistcreated", "playlist_id").at(0);
    // Ann follows the bot and Bob follows the playlist. The checks below read the player's events
    // from her and the playlist's events from him.
    ann->send("musicbotsetsubscription bot_id=" + bot);
    bob->send("playlistsetsubscription playlist_id=" + playlist);
    runtime.run_for(1s);
    // The test server takes the title and the length of a song from this text, so no real media is
    // needed: "one?seconds=2" is a song "one" of two seconds.
    for (auto url : {"one?seconds=2", "two?seconds=2"})
        ann->send("playlistsongadd playlist_id=" + playlist + " url=" + url);
    ann->send("musicbotplayeraction action=1 bot_id=" + bot);
    runtime.run_for(1s);
    EXPECT_THAT(heard(*bob, "notifyplaylistsongadd", "song_title"), ElementsAre("one", "two"));
    EXPECT_NEAR(frames, 50, 2);
    // The bot plays the first song, then the second one, and then stops.
    runtime.run_for(4s);
    // The third event does not stand for more music. At the end of the list the player goes back
    // to the first song and stops, so the total is 4 seconds or 200 frames.
    EXPECT_THAT(heard(*ann, "notifymusicplayerinfo", "song_title"), ElementsAre("one", "two", "one"));
    EXPECT_NEAR(frames, 200, 4);
    // Now the same song repeats. It starts at 0, 2 and 4 seconds, which gives three events in 5
    // seconds and 250 more frames.
    ann->send("playlistedit playlist_replay_mode=3 playlist_flag_delete_played=0 playlist_id=" + playlist);
    ann->send("musicbotplayeraction action=1 bot_id=" + bot);
    runtime.run_for(5s);
    EXPECT_THAT(heard(*ann, "notifymusicplayerinfo", "song_title"), ElementsAre("one", "one", "one"));
    ann->send("musicbotplayeraction action=2 bot_id=" + bot);
    runtime.run_for(1s);
    // 200 and 250 make 450. The second after the stop must add nothing.
    EXPECT_NEAR(frames, 450, 4);

    // The playlist now has the flag "delete played". So the server deletes each song after the bot has played
    // it.
    ann->send("playlistedit playlist_flag_delete_played=1 playlist_id=" + playlist);
    ann->send("musicbotplayeraction action=1 bot_id=" + bot);
    runtime.run_for(5s);
    ann->send("musicbotplayeraction action=1 bot_id=" + bot);
    runtime.run_for(5s);
    EXPECT_THAT(heard(*bob, "notifyplaylistsongremove", "song_id").size(), 2);
    // The stop came one second into a song of two seconds. The remaining second and the two
    // seconds of the other song make 150 frames, so 450 becomes 600.
    EXPECT_NEAR(frames, 600, 10);
}

using FilesTest = RealTimeTest;

TEST_F(FilesTest, TravelOverTheirOwnConnection) {
    std::string downloaded;
    run([&]() -> Task<> {
        auto server = TestServer::start(runtime);
        auto port = CO_TRY(server->listen());
        auto ann =
            HeadlessClient::join(runtime, cable_to(runtime, "127.0.0.1:" + std::to_string(port)), "Ann");
        // Sends a command and waits for the event `answer`.
        auto ask = [&](std::string command, std::string_view answer) -> Task<PropertyMap> {
            // Old events have to go first, or an earlier answer with the same name would be
            // returned at once. The loop then looks every 5 ms and gives up after 5 seconds.
            ann->heard.clear();
            ann->send(command);
            for (auto end = runtime.now() + seconds(5); runtime.now() < end;) {
                co_await runtime.sleep_for(milliseconds(5));
                for (auto& heard : ann->heard)
                    if (heard.name == answer) co_return heard.params;
            }
            co_return fail("no answer to " + command);
        };
        // Opens the separate connection for one transfer. The key from the ticket has to be the
        // first thing on it, because it tells the server which transfer this is. File content
        // follows only after that.
        auto transfer = [&](PropertyMap ticket) -> Task<TcpStream> {
            auto until = runtime.now() + seconds(5);
            auto stream = CO_TRY(co_await TcpStream::connect(runtime, "127.0.0.1:" + ticket["port"], until));
            CO_TRY(co_await stream.write(ticket["ftkey"], until));
            co_return stream;
        };
        while (!ann->id) co_await runtime.sleep_for(milliseconds(5));
        // The file is larger than the 65,536 bytes that one read below asks for, so the download
        // takes at least four reads.
        std::string file(200'000, 'f');
        auto upload = CO_TRY(co_await ask("ftinitupload path=\\/ name=a.txt cid=1 size=200000 clientftfid=9",
                                          "notifystartupload"));
        // The client chooses this number, and the server has to repeat it so that the client can
        // match the answer to its transfer.
        EXPECT_EQ(upload["clientftfid"], "9");
        auto stream = CO_TRY(co_await transfer(upload));
        CO_TRY(co_await stream.write(file, runtime.now() + seconds(5)));
        // An empty read means that the server has closed the connection, which it does after the
        // last byte. Waiting for this makes sure that the file is complete before its size is
        // checked.
        EXPECT_EQ(co_await stream.read(1, runtime.now() + seconds(5)), "");
        EXPECT_EQ(CO_TRY(co_await ask("ftgetfilelist cid=1 path=\\/", "notifyfilelist"))["size"], "200000");

        // The upload gave the directory and the name separately. Here the path is empty and the
        // name includes the slash, and both forms have to lead to the same file.
        auto download =
            CO_TRY(co_await ask("ftinitdownload path= name=\\/a.txt cid=1", "notifystartdownload"));
        stream = CO_TRY(co_await transfer(download));
        while (downloaded.size() < file.size())
            downloaded += CO_TRY(co_await stream.read(65'536, runtime.now() + seconds(5)));
        EXPECT_EQ(downloaded, file);
        CO_TRY(co_await ask("ftdeletefile cid=1 path=\\/ name=a.txt", "error"));
        // The error 2051 shows that the file is really gone.
        EXPECT_EQ(CO_TRY(co_await ask("ftinitdownload path= name=a.txt cid=1", "error"))["id"], "2051");
        co_return Result<>();
    });
}

TEST_F(ServerTest, TakesOrdersFromItsChat) {
    auto server = TestServer::start(runtime);
    take_orders(runtime, server);
    auto ann = join(*server, "Ann");
    // The server reads orders from the chat of the whole server. 500 simulated people and Ann make
    // the 501 clients below.
    ann->send("sendtextmessage targetmode=3 msg=!people\\s500");
    runtime.run_for(1s);
    EXPECT_EQ(server->world.clients.size(), 501u);
    // The silence lasts 4 seconds. It is checked after 1 second and again after 6, and it is too
    // short for Ann's connection to time out.
    ann->send("sendtextmessage targetmode=3 msg=!silence\\s4");
    runtime.run_for(1s);
    EXPECT_TRUE(server->silent);
    runtime.run_for(5s);
    EXPECT_FALSE(server->silent);
    EXPECT_FALSE(ann->end);
    ann->send("sendtextmessage targetmode=3 msg=!restart");
    // A restart forgets the connections without a goodbye, so Ann notices it only by her timeout.
    // The 20 seconds leave enough time for that.
    runtime.run_for(20s);
    EXPECT_TRUE(ann->end);
}

TEST(Speech, IsThreeSecondsOfSound) {
    std::unique_ptr<OpusDecoder, decltype(&opus_decoder_destroy)> decoder(
        opus_decoder_create(48'000, 1, nullptr), opus_decoder_destroy);
    double energy = 0;
    auto sentence = made_up_sentence(120);
    for (auto& frame : sentence) {
        std::array<float, 960> samples;
        // Each packet must decode to exactly 960 samples, which is 20 ms at 48,000 samples per
        // second.
        ASSERT_EQ(opus_decode_float(decoder.get(), reinterpret_cast<const unsigned char*>(frame.data()),
                                    int(frame.size()), samples.data(), samples.size(), 0),
                  960);
        for (float sample : samples) energy += sample * sample;
    }
    // At 50 frames per second, 80 to 180 frames are 1.6 to 3.6 seconds.
    EXPECT_NEAR(double(sentence.size()), 130, 50);
    // The average loudness (root mean square) has to be between 0.03 and 0.17, so the result is
    // neither silence nor a constant roar.
    EXPECT_NEAR(std::sqrt(energy / double(sentence.size() * 960)), 0.1, 0.07);
}

TEST_F(ServerTest, SurvivesSilenceRestartAndARush) {
    auto server = TestServer::start(runtime);
    server->weather = {0.1, 20ms, 30ms};
    auto ann = join(*server, "Ann");
    runtime.run_for(5s);
    ann->heard.clear();
    add_people(runtime, server, 500);
    runtime.run_for(5s);
    // More than 500 people have joined, because new people replace those who leave.
    EXPECT_GE(heard(*ann, "notifycliententerview", "clid").size(), 500u);
    server->restart();
    runtime.run_for(20s);
    // The exact text matters: it tells a timeout from a kick or a normal goodbye.
    EXPECT_EQ(ann->end, "Timeout: Die Gegenseite antwortet nicht");
    // The simulated people come back after the restart by themselves, but Ann does not, so the
    // number is 500 and not 501.
    EXPECT_EQ(server->world.clients.size(), 500u);
    auto bob = join(*server, "Bob");
    runtime.run_for(5s);
    // The server stops answering but keeps running. Bob has to give up on his side, and the server
    // has to remove him on its own side.
    server->silent = true;
    runtime.run_for(20s);
    EXPECT_TRUE(bob->end);
    // only the simulated people are left: the server has disconnected Bob
    EXPECT_EQ(server->world.clients.size(), 500u);
}

}  // namespace
}  // namespace kq
