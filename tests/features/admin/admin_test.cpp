/*
 * Sends administration requests through the program's router and checks three things: the answer,
 * the commands that reach a fake server, and the events that reach the page. The fixture registers
 * the requests, opens a tab and installs a server function that looks up its reply in a list.
 * Tests change that list between requests or replace the whole server function when a reply
 * depends on earlier commands. Commands and events pile up during a test, so a test clears them
 * before it counts or compares a new step.
 */
#include "features/admin/admin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/moment.h"
#include "base/translations.h"
#include "features/people/people.h"
#include "session/notifications.h"
#include "session/properties.h"
#include "session/refusals.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Takes the code first and the text second, the reverse of refusal_error. The result is a
// CommandReply in its error state, so it can stand wherever a test would otherwise put rows.
CommandReply refused(std::int64_t code, std::string text) {
    return std::unexpected(refusal_error(std::move(text), code));
}

// Connects a tab to a fake server that a test can script. The helpers play the two other
// directions: hear delivers news from the server, and log reads back what the program has told the
// user.
struct AdminTest : testing::Test, TestProgram {
    std::shared_ptr<Tab> tab;
    // How the fake server answers commands. Each entry contains the beginning of a command and the answer to
    // it. A command without an entry succeeds and returns no rows.
    std::vector<std::pair<std::string, CommandReply>> replies;

    AdminTest() {
        // The expected messages below are German, so the language must be fixed before a request
        // is answered.
        set_locale("de");
        add_admin_requests(router, registry);
        add_action_requests(router, registry);
        tab = open_tab("a");
        // The lambda reads the list anew at each command, so a test can change the replies after
        // the tab is open.
        server = [this](const Request& request) -> CommandReply {
            // The compared text contains parameters and switches, so an entry can answer one
            // particular request, such as "clientdbinfo cldbid=3".
            auto text = build_command_text(request.command, request.params, request.switches);
            // The first entry that fits wins. If one beginning is also the beginning of another,
            // the longer one must stand first, or it is not reached.
            for (auto& [beginning, reply] : replies)
                if (text.starts_with(beginning)) return reply;
            return std::vector<PropertyMap>();
        };
    }
    // Parses the text as the server would send it and hands each command to the tab's notification
    // handler. No request is involved, so only the tab's state and the emitted events can show the
    // effect.
    void hear(std::string_view text) {
        for (const Command& command : parse_commands(text)) handle_notification(*tab, command);
    }
    // Covers everything since the events were last cleared, in the order in which it was reported.
    std::vector<std::string> log() const {
        std::vector<std::string> lines;
        for (auto& event : events_named("connection:on-event-log")) lines.push_back(event["text"]);
        return lines;
    }
};

TEST_F(AdminTest, RequestsBecomeCommands) {
    struct Case {
        const char* channel;
        Json payload;
        std::vector<std::string> commands;
    };
    // Numbers are cut to whole ones and forced into range: 2.9 seconds become 2, -5 become 0, a
    // limit of 1000 becomes 500. Ids may be given as text, so "12" works, but the list of action
    // ids takes only positive numbers: of 3, 0, -1, 2.7, "5" and null, 3 and 2 remain. An empty
    // description is sent without a value, while one that is not text is left out. A log position
    // of 5 asks for entries up to 4, and 0 stays 0.
    const Case cases[] = {
        {"add-ban",
         {{"name", " Bob.* "}, {"ip", "10.0.0.1"}, {"reason", "so"}, {"durationSeconds", 2.9}},
         {"banadd name=Bob.* ip=10.0.0.1 banreason=so time=2"}},
        {"add-ban", {{"uid", "x"}, {"reason", " "}, {"durationSeconds", -5}}, {"banadd uid=x time=0"}},
        {"delete-ban", {{"banId", 0}}, {"bandel banid=0"}},
        {"list-ban-triggers", {{"banId", 7}}, {"bantriggerlist banid=7 offset=0 limit=100"}},
        {"list-ban-triggers",
         {{"banId", 7}, {"offset", -3}, {"limit", 1000}},
         {"bantriggerlist banid=7 offset=0 limit=500"}},
        {"edit-privilege-key",
         {{"token", "k"}, {"description", ""}, {"deleteActionIds", {3, 0, -1, 2.7, "5", nullptr}}},
         {"tokenedit token=k token_description|action_id=3|action_id=2"}},
        {"edit-privilege-key", {{"token", "k"}, {"description", 5}}, {"tokenedit token=k"}},
        {"delete-privilege-key", {{"token", " k"}}, {"tokendelete token=\\sk"}},
        {"use-privilege-key", {{"token", "k"}}, {"tokenuse token=k"}},
        {"list-complaints", {{"targetDatabaseId", -4}}, {"complainlist"}},
        {"list-complaints", {{"targetDatabaseId", "12"}}, {"complainlist tcldbid=12"}},
        {"add-complaint",
         {{"targetDatabaseId", "7"}, {"message", "loud"}},
         {"complainadd tcldbid=7 message=loud"}},
        {"delete-complaint",
         {{"targetDatabaseId", 7}, {"fromDatabaseId", 8}},
         {"complaindel tcldbid=7 fcldbid=8"}},
        {"delete-complaints", {{"targetDatabaseId", 7}}, {"complaindelall tcldbid=7"}},
        {"send-offline-message",
         {{"recipientUid", "u="}, {"subject", "s"}, {"message", "m"}},
         {"messageadd cluid=u= subject=s message=m"}},
        {"delete-offline-message", {{"id", "3"}}, {"messagedel msgid=3"}},
        {"delete-query", {{"username", "bot"}}, {"querydelete client_login_name=bot"}},
        {"delete-client-db", {{"clientDatabaseId", 3}}, {"clientdbdelete cldbid=3"}},
        {"find-client-db", {{"pattern", "  "}}, {}},
        {"find-client-db", {{"pattern", " ann "}}, {"clientdbfind pattern=ann"}},
        {"find-client-db", {{"pattern", "u="}, {"byUniqueId", true}}, {"clientdbfind pattern=u= -uid"}},
        {"create-temporary-server-password",
         {{"password", "p"}, {"durationSeconds", 60}},
         {"servertemppasswordadd pw=p desc duration=60 tcid=0 tcpw"}},
        {"delete-temporary-server-password", {{"password", "p"}}, {"servertemppassworddel pw=p"}},
        {"get-permission-overview", {{"clientDatabaseId", 3}}, {"permoverview cldbid=3 cid=0"}},
        {"view-server-log", {{"lines", 5000}, {"instance", "yes"}}, {"logquery limit=1000 instance=0"}},
        {"view-server-log", {{"beginPosition", 5}}, {"logquery limit=100 instance=0 end=4"}},
        {"view-server-log", {{"beginPosition", 0}}, {"logquery limit=100 instance=0 end=0"}},
    };
    for (auto& [channel, payload, expected] : cases) {
        // Without this, the comparison below would also see the commands of the earlier cases.
        commands.clear();
        auto answer = ask("connection:" + std::string(channel), payload);
        // The streamed part is evaluated only if the expectation fails. That matters because
        // error() may be read only when there is no value.
        EXPECT_TRUE(answer) << channel << ": " << answer.error().text;
        EXPECT_EQ(commands, expected) << channel;
    }

    // A tab that is reconnecting still exists, but its requests must fail at once instead of
    // waiting or sending something.
    tab->session.state = TabState::reconnecting;
    commands.clear();
    // The search for a blank pattern is left out, because it sends no command even when connected.
    for (auto& [channel, payload, expected] : cases)
        if (!expected.empty())
            EXPECT_EQ(ask("connection:" + std::string(channel), payload),
                      fail("Nicht mit einem Server verbunden"))
                << channel;
    EXPECT_THAT(commands, IsEmpty());
}

TEST_F(AdminTest, MissingAndWrongValuesAreNamedAndNothingIsSent) {
    // Names are measured after trimming: " ab " has four characters but counts as two. 65 letters
    // are one too many. A ban without a duration is allowed and gets time 0, but a temporary
    // password must state how long it lasts.
    const std::tuple<const char*, Json, const char*> cases[] = {
        {"add-ban", {{"name", "  "}}, "Ban benötigt Name, Unique ID, IP oder Hardware-ID"},
        {"edit-ban", {{"banId", -1}, {"name", "x"}}, "Ungültiger Wert: banId"},
        {"ban-client", {{"clientId", 0}}, "Ungültiger Wert: clientId"},
        {"ban-client",
         {{"clientId", 2}, {"banUid", false}, {"banIp", false}, {"banHwid", false}},
         "Bitte mindestens eine Bann-Art wählen"},
        {"create-privilege-key", {{"type", "2"}, {"groupId", 6}}, "Ungültiger Wert: type"},
        {"create-privilege-key", {{"groupId", "x"}}, "Ungültiger Wert: groupId"},
        {"use-privilege-key", {{"token", ""}}, "Ungültiger Wert: token"},
        {"send-offline-message", {{"recipientUid", "u"}}, "Ungültiger Wert: subject"},
        {"create-query", {{"username", " ab "}}, "Der Name muss 3 bis 64 Zeichen haben."},
        {"create-query", {{"username", std::string(65, 'a')}}, "Der Name muss 3 bis 64 Zeichen haben."},
        {"create-temporary-server-password", {{"password", "p"}}, "Ungültiger Wert: durationSeconds"},
    };
    for (auto& [channel, payload, expected] : cases)
        EXPECT_EQ(ask("connection:" + std::string(channel), payload), fail(expected)) << channel;
    // Checked once after the loop, so that a single command from any of the cases makes it fail.
    EXPECT_THAT(commands, IsEmpty());
}

TEST_F(AdminTest, RowsBecomeRecords) {
    struct Case {
        const char *channel, *command;
        std::vector<PropertyMap> rows;
        Json expected;
    };
    // The id of a ban may come as ban_id or banid. Of two rows with the same id the first stays,
    // so ban 4 keeps its reason. Rows with a negative id or none are dropped. A creation time of 0
    // is left out, and the invisible direction mark U+202E vanishes from the reason. In a
    // complaint a missing name becomes "Unbekannt", but an empty one stays empty.
    const Case cases[] = {
        {"list-bans",
         "banlist",
         {{{"ban_id", "3"}, {"uid", "u"}, {"time", "60"}, {"created", "0"}},
          {{"banid", "4"}, {"ip", "10.0.0.1"}, {"reason", "s\u202eo"}, {"created", "9"}},
          {{"banid", "4"}, {"ip", "10.0.0.1"}},
          {{"banid", "-1"}},
          {{"name", "nobody"}}},
         {{{"banId", 3}, {"uid", "u"}, {"reason", ""}, {"durationSeconds", 60}},
          {{"banId", 4}, {"ip", "10.0.0.1"}, {"reason", "so"}, {"durationSeconds", 0}, {"created", 9}}}},
        {"list-complaints",
         "complainlist",
         {{{"tcldbid", "1"}, {"fcldbid", "2"}, {"fname", ""}, {"message", "m"}, {"timestamp", "5"}}},
         {{{"targetDatabaseId", 1},
           {"targetName", "Unbekannt"},
           {"fromDatabaseId", 2},
           {"fromName", ""},
           {"message", "m"},
           {"timestamp", 5}}}},
        {"list-queries",
         "querylist",
         {{{"client_login_name", "bot"}, {"client_bound_server", "1"}}, {{"client_login_name", ""}}},
         {{{"username", "bot"}, {"boundedServer", 1}}}},
        {"list-temporary-server-passwords",
         "servertemppasswordlist",
         {{{"pw_clear", "p"},
           {"desc", "d"},
           {"uid", "u"},
           {"nickname", "Ann"},
           {"start", "1"},
           {"end", "2"}}},
         {{{"password", "p"},
           {"description", "d"},
           {"creatorUid", "u"},
           {"creatorName", "Ann"},
           {"start", 1},
           {"end", 2},
           {"channelId", 0}}}},
    };
    for (auto& [channel, command, rows, expected] : cases) {
        replies = {{command, rows}};
        EXPECT_EQ(ask("connection:" + std::string(channel)), expected);
        // Code 1281 means that there is nothing to list, so the page must get an empty list and
        // not an error.
        replies = {{command, refused(1281, "database empty result set")}};
        EXPECT_EQ(ask("connection:" + std::string(channel)), Json::array()) << channel;
        // Any other refusal must reach the page with the server's own text.
        replies = {{command, refused(1, "no")}};
        EXPECT_EQ(ask("connection:" + std::string(channel)).error().text, "no") << channel;
    }

    // The first row has no type and no ids, so these must become 0. The second has a fractional
    // value, which must not be cut to a whole number.
    replies = {
        {"permoverview", std::vector<PropertyMap>{{{"p", "32769"}, {"v", "75"}, {"n", "true"}, {"s", "1"}},
                                                  {{"p", "2"}, {"v", "0.5"}, {"t", "4"}, {"id1", "8"}}}}};
    auto overview = *ask("connection:get-permission-overview", {{"clientDatabaseId", 1}});
    // 32769 is 32768 + 1. The high bit says that the row is about granting and is taken off, which
    // leaves permission 1. The flags accept "1" but not the word "true", so negated stays false
    // although the row has "true".
    EXPECT_EQ(overview[0], (Json{{"type", 0},
                                 {"id1", 0},
                                 {"id2", 0},
                                 {"permissionId", 1},
                                 {"value", 75},
                                 {"negated", false},
                                 {"skip", true},
                                 {"granted", true}}));
    EXPECT_EQ(overview[1]["value"], 0.5);
}

TEST_F(AdminTest, TheServersLogIsText) {
    // The time is in milliseconds: 86399999 is one less than a full day, so it shows as
    // 23:59:59.999 on the first day of 1970.
    const PropertyMap kicked{{"timestamp", "86399999"},
                             {"action", "Client Kicked"},
                             {"sid", "1"},
                             {"invoker_nickname", "Ann"},
                             {"reason", "so"},
                             {"clid", "2"},
                             {"empty", ""}};
    // If two log entries are equal, the answer must still contain both, because pages count the lines to find
    // out whether there are older entries.
    const PropertyMap added{{"timestamp", "300"}, {"action", "Warning"}, {"sgid", "6"}, {"cldbid", "1"}};
    auto removed = added;
    removed["action"] = "Group removed";
    // The last row is empty on purpose. It still has to give a line, because the lines are
    // counted.
    replies = {{"logquery", std::vector<PropertyMap>{kicked, added, removed, removed, {}}}};
    // The lines stay in the order in which the server sent them, although the first is the latest.
    // The level comes from the action's text. The invoker follows the dash, the other properties
    // are sorted by name, and sid and empty values are left out. The row without a time does not
    // reset the last position, which stays at 300.
    EXPECT_EQ(ask("connection:view-server-log"),
              (Json{{"lines",
                     {"[1970-01-01 23:59:59.999][ERROR] Client Kicked — Ann clid=2 reason=so",
                      "[1970-01-01 00:00:00.300][WARN] Warning cldbid=1 sgid=6",
                      "[1970-01-01 00:00:00.300][INFO] Group removed cldbid=1 sgid=6",
                      "[1970-01-01 00:00:00.300][INFO] Group removed cldbid=1 sgid=6", "[][INFO] "}},
                    {"lastPosition", 300},
                    {"fileSize", 0}}));
}

TEST_F(AdminTest, AnEditedBanReplacesTheOldOne) {
    int listed = 0;
    // Runs one edit of ban 7. The first parameter is the reply to the new ban, the second the list
    // of bans that the server shows afterwards.
    auto edit = [&](CommandReply added, std::vector<PropertyMap> after) {
        listed = 0;
        commands.clear();
        // The two replies are captured by value, because the server function stays installed after
        // this lambda has returned. The counter is captured by reference, so each edit can start
        // it at 0 again.
        server = [&, added, after](const Request& request) -> CommandReply {
            if (request.command == "banadd") return added;
            if (request.command != "banlist") return std::vector<PropertyMap>();
            // The first listing shows ban 7, so the program finds the ban that it is to edit. Each
            // later listing shows the state after the change.
            return listed++ ? after : std::vector<PropertyMap>{{{"banid", "7"}}};
        };
        return ask("connection:edit-ban", {{"banId", 7}, {"uid", "u"}});
    };
    std::vector<PropertyMap> done;
    // Ban 8 is new in the second listing. This proves that a replacement exists, and only then is
    // ban 7 deleted.
    EXPECT_EQ(edit(done, {{{"banid", "7"}}, {{"banid", "8"}}}), nullptr);
    EXPECT_EQ(commands.back(), "bandel banid=7");
    EXPECT_THAT(log(), ElementsAre("Ban hinzugefügt", "Ban #7 entfernt"));
    // To change a ban, the program adds a new ban and then deletes the old one. But the server may update the
    // old ban instead of adding a new one, or refuse a second ban for the same person. Then the program must
    // not delete the old ban.
    EXPECT_EQ(edit(done, {{{"banid", "7"}}}), nullptr);
    EXPECT_EQ(commands.back(), "banlist");
    EXPECT_EQ(edit(refused(1282, "database duplicate entry"), {}).error().text, "database duplicate entry");
    // After a refusal the program stops at once: it neither lists the bans again nor deletes one.
    EXPECT_EQ(commands.back(), "banadd uid=u time=0");

    // Another administrator has deleted the ban in the meantime.
    commands.clear();
    server = [](const Request&) -> CommandReply { return std::vector<PropertyMap>{{{"banid", "8"}}}; };
    EXPECT_EQ(ask("connection:edit-ban", {{"banId", 7}, {"uid", "u"}}).error().key, "failure.banGone");
    // The old ban is looked up before the new one is added. Otherwise an edit of a vanished ban
    // would create a ban.
    EXPECT_THAT(commands, ElementsAre("banlist"));
}

TEST_F(AdminTest, ABanPatternShowsItsMatchesAndNeverBlocks) {
    // The second name is a long run of the same letter with a different end. A pattern that nearly
    // matches it can be split in a huge number of ways before it fails.
    for (auto [id, name] : {std::pair("2", "Bob"), {"3", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaa!"}})
        tab->session.clients.merge({{"clid", id}, {"client_nickname", name}});
    auto test = [&](const char* pattern) {
        return ask("connection:test-ban-pattern", {{"pattern", pattern}}).value();
    };
    // Only client 2 is called Bob, so only this id comes back.
    EXPECT_EQ(test("^B.b$"), Json({{"verdict", "usable"}, {"clientIds", {2}}}));
    EXPECT_EQ(test("("), Json({{"verdict", "invalid"}}));
    // The second pattern tries to set the match limit itself with the syntax of PCRE. The verdict
    // must stay the same, so a pattern cannot buy itself more time.
    for (auto endless : {"(a+)+$", "(*LIMIT_MATCH=4000000000)(a|a)*$", "a*a*a*a*a*a*a*a*a*a*$"})
        EXPECT_EQ(test(endless), Json({{"verdict", "endless"}})) << endless;
}

TEST_F(AdminTest, ABanTellsWhatWasBanned) {
    const PropertyMap bob{{"clid", "2"},
                          {"client_nickname", "a.b"},
                          {"client_unique_identifier", "u"},
                          {"connection_client_ip", "10.0.0.1"}};
    // The client info contains no hardware id, so the program has to look it up in the client
    // database by unique id. The first row there is empty, so it must go on to the row that has
    // one.
    replies = {
        {"clientinfo", std::vector{bob}},
        {"clientdbfind pattern=u -uid -details", std::vector<PropertyMap>{{}, {{"client_hwid", "h"}}}}};
    // Unique id, address and hardware id are banned unless the request switches them off. The name
    // is banned only because the request asks for it.
    Json payload{{"clientId", 2}, {"durationSeconds", 60}, {"reason", "so"}, {"banName", true}};
    EXPECT_EQ(ask("connection:ban-client", payload),
              (Json{{"banned", {"uid", "ip", "hwid", "name"}}, {"missing", Json::array()}}));
    // The first two commands only gather information about the client. In the last one, the name
    // becomes a pattern for exactly this name: the dot gets a backslash, and the protocol then
    // doubles the backslash.
    EXPECT_THAT(
        std::vector(commands.begin() + 2, commands.end()),
        ElementsAre("banclient clid=2 time=60 banreason=so", "banadd ip=10.0.0.1 time=60 banreason=so",
                    "banadd hwid=h time=60 banreason=so", "banadd name=^a\\\\.b$ time=60 banreason=so"));
    EXPECT_THAT(log(), ElementsAre("„a.b“ gebannt (UID, IP, HWID, NAME)"));

    // The server does not tell the program Bob's IP address, hardware id or name. So the program can kick but
    // not ban him, and the log must not claim a ban.
    replies.clear();
    commands.clear();
    emitted.clear();
    // Without a ban of the unique id, the program has to kick the client by itself, since a ban of
    // an address is a separate command.
    payload.update({{"banUid", false}});
    EXPECT_EQ(ask("connection:ban-client", payload),
              (Json{{"banned", Json::array()}, {"missing", {"ip", "hwid", "name"}}}));
    // The unique id is unknown too, so there is nothing to search the client database for.
    EXPECT_THAT(commands, ElementsAre("clientinfo clid=2", "clientkick clid=2 reasonid=5 reasonmsg=so"));
    // Without a nickname the log falls back on the client id.
    EXPECT_THAT(log(), ElementsAre("Client 2 hinausgeworfen, aber nicht gebannt"));

    replies = {{"clientinfo", std::vector{bob}},
               {"banadd hwid", refused(1, "no")},
               {"clientdbfind", std::vector{bob}}};
    // Now the client info contains the hardware id, so the ban of the hardware id is attempted and
    // can be refused.
    replies[0].second->front()["client_hwid"] = "h";
    emitted.clear();
    // One part that fails does not stop the others. The user gets the error for the hardware id,
    // and the log names only the parts that worked.
    EXPECT_EQ(ask("connection:ban-client", payload).error().text, "Bann (hwid) fehlgeschlagen: no");
    EXPECT_THAT(log(), ElementsAre("„a.b“ gebannt (IP, NAME)"));

    // The server refuses the ban because another person on the same computer is banned already. If that ban
    // lasts long enough, the user gets no error.
    replies[1].second = refused(1282, "database duplicate entry");
    // Answers the ban of the hardware id with an existing ban that has the given number of seconds
    // left. With a duration of 3600 and 3590 left, it began 10 seconds ago.
    auto ends_in = [&](std::int64_t duration, std::int64_t left) {
        auto begun = unix_milliseconds() / 1000 - duration + left;
        // The new entry goes to the front, so it wins over the list of bans from an earlier call.
        // It also moves all the other entries back by one.
        replies.emplace(replies.begin(), "banlist",
                        std::vector<PropertyMap>{{{"banid", "4"},
                                                  {"hwid", "h"},
                                                  {"duration", std::to_string(duration)},
                                                  {"created", std::to_string(begun)}}});
        return ask("connection:ban-client", payload);
    };
    payload["durationSeconds"] = 3600;
    // The existing ban ends 10 seconds before the wanted one. Such a small difference is accepted.
    EXPECT_TRUE(ends_in(3600, 3590));
    // A duration of 0 means that the ban does not end, so it covers any wanted time, even with
    // nothing left by calculation.
    EXPECT_TRUE(ends_in(0, 0));
    // Bob's computer is banned already, because of another person who uses it. So the server refuses a second
    // ban. The existing ban ends earlier than the user wants, so the user gets an error.
    EXPECT_EQ(ends_in(3600, 600).error().key, "failure.banPart");
    // The wanted ban is now endless, so no ban with an end is long enough.
    payload["durationSeconds"] = 0;
    EXPECT_FALSE(ends_in(3600, 3600));

    // If the user may not ban or kick Bob, the program does not ban Bob's IP address either.
    for (auto command : {"banclient", "clientkick"}) {
        replies.emplace_back(command, refused(2568, "insufficient client permissions"));
        // Chooses the path to test: with the unique id the program sends banclient, without it
        // clientkick. So the refusal of banclient from the first round does not disturb the
        // second.
        payload["banUid"] = command == std::string("banclient");
        commands.clear();
        EXPECT_FALSE(ask("connection:ban-client", payload));
        // The refused command is the last one, so no ban of the address, the hardware id or the
        // name has followed.
        EXPECT_THAT(commands.back(), testing::StartsWith(command));
    }
}

// While a page shows a dialog about Bob, he may leave, and the server may give his client id to another
// person. The program must not kick or ban that person.
TEST_F(AdminTest, KicksAndBansHitOnlyThePersonThatThePageHasShown) {
    tab->session.clients.merge({{"clid", "2"}, {"client_unique_identifier", "bob"}});
    // The unique id tells whom the page has shown. The client id alone is not enough, because it
    // can pass to another person.
    const Json bob{{"clientId", 2}, {"uniqueId", "bob"}, {"banIp", false}, {"banHwid", false}};
    EXPECT_TRUE(ask("connection:kick-client", bob));
    EXPECT_TRUE(ask("connection:ban-client", bob));
    EXPECT_EQ(commands.back(), "banclient clid=2 time=0");

    // The program asks the server about Bob. Before the answer arrives, Bob leaves and Cleo gets his client
    // id.
    commands.clear();
    // The change happens while the answer is on its way. So a comparison made only before the
    // question would not notice it.
    server = [&](const Request& request) -> CommandReply {
        if (request.command == "clientinfo")
            tab->session.clients.merge({{"clid", "2"}, {"client_unique_identifier", "cleo"}});
        return std::vector<PropertyMap>{{{"connection_client_ip", "10.0.0.1"}}};
    };
    auto with_address = bob;
    // Without the entry the address is banned by default, and for that the program has to ask the
    // server first. This opens the gap in which the client id changes hands.
    with_address.erase("banIp");
    EXPECT_EQ(ask("connection:ban-client", with_address).error().kind, "somebody-else");
    EXPECT_EQ(ask("connection:kick-client", bob).error().kind, "somebody-else");
    // The kick was refused from the tab's own list of clients, without a command. The ban stopped
    // after its question.
    EXPECT_THAT(commands, ElementsAre("clientinfo clid=2"));

    // When the program bans Bob's identity, the server disconnects him. The program must still ban his IP
    // address after that.
    tab->session.clients.merge({{"clid", "2"}, {"client_unique_identifier", "bob"}});
    // The client vanishes from the tab's list as soon as the ban of the identity is sent. If the
    // program compared the person again before the ban of the address, it would stop here.
    server = [&](const Request& request) -> CommandReply {
        if (request.command == "banclient") tab->session.clients.remove(2);
        return std::vector<PropertyMap>{{{"connection_client_ip", "10.0.0.1"}}};
    };
    EXPECT_EQ(ask("connection:ban-client", with_address)->at("banned"), (Json{"uid", "ip"}));
    EXPECT_EQ(commands.back(), "banadd ip=10.0.0.1 time=0");

    // The user has not subscribed to Bob's channel, so the program must ask the server who Bob is.
    tab->session.clients.clear();
    // The list of clients is empty, so the unique id can only come from the server's answer.
    server = [](auto&) { return std::vector<PropertyMap>{{{"client_unique_identifier", "bob"}}}; };
    EXPECT_TRUE(ask("connection:kick-client", bob));
}

TEST_F(AdminTest, PrivilegeKeysAreExplainedByTheirActions) {
    auto action = [](const char* id, const char* type, const char* id1, const char* id2) {
        return PropertyMap{
            {"action_id", id}, {"action_type", type}, {"action_id1", id1}, {"action_id2", id2}};
    };
    // The key with a blank token must be dropped. The other one already has a group in the list,
    // so it needs no further question.
    std::vector<PropertyMap> keys{{{"token", " "}},
                                  {{"token", "old"}, {"token_id1", "6"}, {"token_id", "0"}}};
    for (int i = 0; i < 51; ++i) keys.push_back({{"token", "k" + std::to_string(i)}});
    // Each key gets the same three actions. The first one is of a type that gives no group here,
    // so the second decides: group 7 and channel 4. The third comes too late.
    replies = {{"tokenlist", keys},
               {"tokenactionlist", std::vector{action("1", "2", "9", "0"), action("2", "3", "7", "4"),
                                               action("3", "1", "5", "0")}}};
    auto list = *ask("connection:list-privilege-keys");
    // 53 rows without the blank one.
    ASSERT_EQ(list.size(), 52u);
    EXPECT_EQ(list[0], (Json{{"token", "old"},
                             {"tokenId", 0},
                             {"type", 0},
                             {"groupId", 6},
                             {"channelId", 0},
                             {"description", ""}}));
    EXPECT_EQ(list[1],
              (Json{{"token", "k0"}, {"type", 1}, {"groupId", 7}, {"channelId", 4}, {"description", ""}}));
    // The program asks the server for the groups of at most 50 privilege keys at a time. This is the 51st
    // key, so the program learns its group only with the next request.
    EXPECT_EQ(list[51]["groupId"], 0);
    // From here on only the commands of the next reading count. It must use the 50 groups that it
    // already knows and ask for the single one left.
    commands.clear();
    EXPECT_EQ(ask("connection:list-privilege-keys")->at(51)["groupId"], 7);
    EXPECT_THAT(commands, ElementsAre("tokenlist", "tokenactionlist token=k50"));
    // An edit can change what a key gives, so the program forgets what it knew about k3 and asks
    // again at the next reading.
    ask("connection:edit-privilege-key", {{"token", "k3"}, {"deleteActionIds", {2}}});
    ask("connection:list-privilege-keys");
    EXPECT_EQ(commands.back(), "tokenactionlist token=k3");

    // Another administrator has changed the privilege keys. All of them now give group 8.
    replies[1].second = std::vector{action("1", "1", "8", "0")};
    // Looking at the actions of one key also refreshes what the list shows for it. The key k9
    // stands at position 10, after "old" and k0 to k8.
    ask("connection:get-privilege-key-actions", {{"token", "k9"}});
    EXPECT_EQ(ask("connection:list-privilege-keys")->at(10)["groupId"], 8);
    // After six minutes the known groups are due for renewal. One reading renews five keys: six
    // commands, of which the first is the list itself. The key k0 is among them, while k5 still
    // shows its old group 7 and gets its turn at the next reading.
    runtime.run_for(std::chrono::minutes(6));
    commands.clear();
    list = *ask("connection:list-privilege-keys");
    EXPECT_EQ(list[1]["groupId"], 8);
    EXPECT_EQ(list[6]["groupId"], 7);
    EXPECT_EQ(commands.size(), 6u) << "a few at each reading";
    EXPECT_EQ(ask("connection:list-privilege-keys")->at(6)["groupId"], 8);
}

TEST_F(AdminTest, PrivilegeKeysAreMadeAndRedeemed) {
    replies = {{"tokenadd", std::vector<PropertyMap>{{{"token", " abc "}}}}};
    // The type may be text, the negative channel becomes 0, and the description loses its outer
    // spaces. The space inside it is sent as \s.
    Json wish{{"type", "1"}, {"groupId", 5}, {"channelId", -3}, {"description", " for Bob "}};
    // The spaces around the token must go, because the user passes this text on as it is.
    EXPECT_EQ(ask("connection:create-privilege-key", wish), (Json{{"token", "abc"}}));
    EXPECT_EQ(commands.back(), "tokenadd tokentype=1 tokenid1=5 tokenid2=0 tokendescription=for\\sBob");
    replies.clear();
    // The server reports success but sends no key. The user must hear of this, because there is
    // nothing to pass on.
    EXPECT_EQ(ask("connection:create-privilege-key", wish), fail("Server lieferte keinen Privilege Key"));
    // Two attempts have been made since the start of the test, but only the one that gave a key is
    // logged.
    EXPECT_THAT(log(), ElementsAre("Privilege Key erstellt"));

    replies = {{"tokenuse", refused(1540, "TOKEN UNKNOWN")}};
    // An unknown key gets a fixed text in place of the server's. The missing permission below
    // keeps the server's text.
    EXPECT_EQ(ask("connection:use-privilege-key", {{"token", "x"}}).error().text, "privilege-key-invalid");
    replies = {{"tokenuse", refused(2568, "insufficient client permissions")}};
    EXPECT_EQ(ask("connection:use-privilege-key", {{"token", "x"}}).error().text,
              "insufficient client permissions");
}

TEST_F(AdminTest, AServerCanAskForAPrivilegeKeyOncePerLogin) {
    // Clears the events first, so the result counts only the requests for a key that this piece of
    // news has caused.
    auto wishes = [&](std::string_view news) {
        emitted.clear();
        hear(news);
        return events_named("connection:on-privilege-key-requested").size();
    };
    EXPECT_EQ(wishes("initserver virtualserver_name=Home virtualserver_ask_for_privilegekey=no"), 0u);
    // \s is an escaped space, so the value is " TRUE ". Spaces and case must not matter.
    EXPECT_EQ(wishes("notifyserveredited virtualserver_ask_for_privilegekey=\\sTRUE\\s"), 1u);
    // The edit did not mention the server's name. It has been kept from the initserver before.
    EXPECT_EQ(events_named("connection:on-privilege-key-requested")[0],
              (Json{{"connectionId", "a"}, {"serverName", "Home"}}));
    // The user has been asked since the last initserver, so the same wish is ignored.
    EXPECT_EQ(wishes("notifyserveredited virtualserver_ask_for_privilegekey=1"), 0u);
    // Each initserver starts a new login, so the question may come once more.
    EXPECT_EQ(wishes("initserver virtualserver_ask_for_privilegekey=1"), 1u);
    // Whoever has opened the connection with a key needs no question about one.
    tab->session.opened_with_key = true;
    EXPECT_EQ(wishes("initserver virtualserver_ask_for_privilegekey=1"), 0u);
}

TEST_F(AdminTest, OfflineMessagesHaveNames) {
    auto message = [](const char* id, const char* sender) {
        return PropertyMap{{"msgid", id}, {"cluid", sender}, {"flag_read", "0"}, {"message", "hello"}};
    };
    // The first row for sender "a" belongs to "A". Unique ids differ by case, so this name must
    // not be used.
    replies = {{"messagelist",
                std::vector{message("1", "a"), message("2", "a"), message("3", "b"), message("4", "")}},
               {"messageget", std::vector{message("1", "a")}},
               {"clientgetnamefromuid cluid=a", std::vector<PropertyMap>{{{"cluid", "A"}, {"name", "other"}},
                                                                         {{"cluid", "a"}, {"name", "Ann"}}}}};
    auto list = *ask("connection:list-offline-messages");
    // one command for the list of messages, and one for the name of each of the two senders
    EXPECT_EQ(commands.size(), 3u);
    std::vector<std::string> names;
    for (auto& each : list) names.push_back(each["senderName"]);
    // For "b" the server returns no row, so the unique id takes the place of the name. The empty
    // sender stays empty and causes no question.
    EXPECT_THAT(names, ElementsAre("Ann", "Ann", "b", ""));
    // The list shows only the heads of the messages. The text comes with the request for a single
    // message.
    EXPECT_FALSE(list[0].contains("message"));
    commands.clear();
    ask("connection:list-offline-messages");
    // The program asks the server only for the name of the unknown sender.
    EXPECT_THAT(commands, ElementsAre("messagelist", "clientgetnamefromuid cluid=b"));

    // A server disconnects clients that send a hundred queries at once. So for the names of a hundred
    // senders, the program must send far fewer commands.
    std::vector<PropertyMap> many;
    for (int i = 0; i < 100; ++i) many.push_back(message("5", ("stranger " + std::to_string(i)).c_str()));
    replies.front() = {"messagelist", many};
    commands.clear();
    EXPECT_EQ(ask("connection:list-offline-messages")->size(), 100u);
    EXPECT_LT(commands.size(), 30u);

    auto whole = *ask("connection:get-offline-message", {{"id", "1"}});
    EXPECT_EQ(whole["message"], "hello");
    // The server's row says unread, but whoever has fetched the text has read the message, so the
    // answer must say so.
    EXPECT_EQ(whole["read"], true);
    replies = {{"messageget", refused(1281, "database empty result set")}};
    commands.clear();
    EXPECT_EQ(ask("connection:get-offline-message", {{"id", "9"}}), fail("Offline-Nachricht nicht gefunden"));
    // No further command may follow for a message that does not exist.
    EXPECT_THAT(commands, ElementsAre("messageget msgid=9"));
}

TEST_F(AdminTest, AQueryLoginIsAskedForInTwoWays) {
    // The database id 5 of this client is what the second form of the command contains.
    tab->session.clients.merge({{"clid", "1"}, {"client_database_id", "5"}});
    // The first parameter is the reply to the command without a database id, the second the reply
    // to the command with it. The longer beginning stands first in the list, because the shorter
    // one fits both commands.
    auto create = [&](CommandReply first, CommandReply second) {
        replies = {{"querycreate client_login_name=bot cldbid=5", std::move(second)},
                   {"querycreate client_login_name=bot", std::move(first)}};
        return ask("connection:create-query", {{"username", " bot "}});
    };
    auto no = refused(2568, "insufficient client permissions");
    // The row with an empty password must be passed over, so that the user gets the one in the
    // second row.
    CommandReply password =
        std::vector<PropertyMap>{{{"client_login_password", ""}}, {{"client_login_password", "secret"}}};
    // The first form succeeds, so the refusal prepared for the second has no effect.
    EXPECT_EQ(create(password, no), (Json{{"username", "bot"}, {"password", "secret"}}));
    // After a missing permission the program tries the second form, and its password counts.
    EXPECT_EQ(create(no, password), (Json{{"username", "bot"}, {"password", "secret"}}));
    auto not_allowed = lookup_translation("queryManage.error.createPermission");
    EXPECT_EQ(create(no, no).error().text, not_allowed);
    // Once the permission is missing, the outcome of the second form says little. So whether it
    // gives nonsense or no rows, the user is told about the permission.
    EXPECT_EQ(create(no, refused(1, "nonsense")).error().text, not_allowed);
    EXPECT_EQ(create(no, std::vector<PropertyMap>()).error().text, not_allowed);
    // A lost connection is a different matter and must not be reported as a missing permission.
    EXPECT_EQ(create(no, fail("Verbindung geschlossen")).error().text, "Verbindung geschlossen");
    // The second form would give a password here. The error shows that a name already in use does
    // not lead to the second attempt.
    EXPECT_EQ(create(refused(1, "query_already_exists"), password).error().text,
              "Es gibt schon einen Query-Login mit dem Namen bot.");
    // A success without a password does not lead to the second attempt either, although that would
    // give one.
    EXPECT_EQ(create(std::vector<PropertyMap>(), password).error().text,
              "Der Server hat kein Passwort geliefert.");
}

// Adds a server with a client database of any size. A test that does not call fill keeps the list
// of replies from the base.
struct ClientDatabase : AdminTest {
    // Simulates a server whose database contains this many people. Without `knows_start`, the server ignores
    // the requested start and always sends the first people.
    void fill(int entries, bool knows_start) {
        commands.clear();
        // Both parameters are captured by value, because the server function runs after fill has
        // returned.
        server = [=](const Request& request) -> CommandReply {
            PropertyMap params(request.params.begin(), request.params.end());
            int start = knows_start ? int(prop_int(params, "start")) : 0;
            std::vector<PropertyMap> rows;
            // Sends at most as many people as requested and stops at the last one. The ids start
            // at 1, so the person at position 0 has id 1.
            for (int i = start; i < std::min(entries, start + int(prop_int(params, "duration"))); ++i)
                rows.push_back({{"cldbid", std::to_string(i + 1)}, {"client_nickname", "p"}});
            // Past the end the server refuses instead of sending an empty list. The program must
            // take this as the end and not as a failure.
            if (rows.empty()) return refused(1281, "database empty result set");
            return rows;
        };
    }
};

TEST_F(ClientDatabase, IsReadPageByPageUpToALimit) {
    struct Case {
        int entries;
        bool knows_start;
        std::size_t people, commands;
    };
    // A page has 200 people, and a page that is not full ends the reading: 199 need one command,
    // 200 need a second. Of 2500 people only 2000 are read, in 10 pages. A server that ignores the
    // start sends the same 200 each time. They count once, and the reading gives up after 20
    // commands.
    for (auto& [entries, knows_start, people, sent] : {Case{0, true, 0, 1},
                                                       {199, true, 199, 1},
                                                       {200, true, 200, 2},
                                                       {2500, true, 2000, 10},
                                                       {300, false, 200, 20}}) {
        fill(entries, knows_start);
        EXPECT_EQ(ask("connection:list-client-db")->size(), people) << entries;
        EXPECT_EQ(commands.size(), sent) << entries;
    }
    fill(3, true);
    // The start is raised to 0 and the page size to 1. With a size of 0 the reading would not get
    // ahead. Small pages still give all three people.
    EXPECT_EQ(ask("connection:list-client-db", {{"start", -5}, {"duration", 0}})->size(), 3u);
    EXPECT_EQ(commands.at(0), "clientdblist start=0 duration=1");
}

TEST_F(ClientDatabase, GivesTheEntryThatWasAskedFor) {
    // Entry 1 comes with a foreign row in front, so the program must look at the id in each row.
    // The row for 3 has no id and is accepted. There is no reply for 4, so the server returns no
    // rows.
    replies = {
        {"clientdbinfo cldbid=1", std::vector<PropertyMap>{{{"cldbid", "2"}, {"client_nickname", "Bob"}},
                                                           {{"cldbid", "1"}, {"client_nickname", "Ann"}}}},
        {"clientdbinfo cldbid=3", std::vector<PropertyMap>{{{"client_nickname", "Cleo"}}}},
        {"clientdbfind", std::vector<PropertyMap>{
                             {{"cldbid", "3"}}, {{"cldbid", "1"}}, {{"cldbid", "3"}}, {{"cldbid", "4"}}}}};
    auto name_of = [&](int id) {
        return ask("connection:get-client-db-info", {{"clientDatabaseId", id}})->at("nickname");
    };
    EXPECT_EQ(name_of(1), "Ann");
    EXPECT_EQ(name_of(3), "Cleo");
    // An unknown id gives null and not an error.
    EXPECT_EQ(ask("connection:get-client-db-info", {{"clientDatabaseId", 4}}), nullptr);
    auto found = *ask("connection:find-client-db", {{"pattern", "x"}});
    // The search returns 3, 1, 3 and 4. The second 3 is a repetition, and 4 has no entry, so two
    // people remain in the order in which they were found.
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0]["clientDatabaseId"], 3);
}

}  // namespace
}  // namespace kq
