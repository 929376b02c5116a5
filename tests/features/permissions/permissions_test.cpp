/*
 * Plays page requests and server notifications through the permission code, against a server that
 * exists only as a table of prepared replies. A test sets a reply, calls `ask` or `hear`, and then
 * looks at the answer, the commands that went out, the events for pages or the state of the tab.
 * Replies are looked up when a command is sent, so they must be set before the request that needs
 * them. Commands and events pile up until a test clears them. Saved catalog files are tested
 * separately, without server or tab.
 */
#include "features/permissions/permissions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "features/features.h"
#include "features/permissions/catalog.h"
#include "session/notifications.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct PermissionRequests : testing::Test, TestProgram {
    std::shared_ptr<Tab> tab;
    // The key is the command name alone, so one reply answers a command whatever its parameters
    // are, until a test assigns another.
    std::map<std::string, CommandReply> replies;

    PermissionRequests() {
        add_permissions(program);
        tab = open_tab("a");
        // A command without a prepared reply succeeds with an empty list and does not fail. Tests
        // that only care about what is sent need no replies for this reason.
        server = [this](const Request& request) -> CommandReply {
            auto reply = replies.find(request.command);
            return reply == replies.end() ? std::vector<PropertyMap>() : reply->second;
        };
        // Loads a catalog with one permission. If the catalog were empty, each request would load it again.
        replies["permissionlist"] = rows("permid=7 permname=b_serverinstance_modify_templates");
        ask("permissions:get-catalog");
        // Forgets the catalog request, so that tests can compare the whole list of commands with
        // what they caused themselves.
        commands.clear();
    }
    // Handles each entry in order, as if the server had sent it. Running for zero milliseconds
    // lets work that is due at once finish; a test that waits for delayed work has to run the
    // clock further.
    void hear(std::string_view text) {
        for (const Command& command : parse_commands(text)) handle_notification(*tab, command);
        runtime.run_for(milliseconds(0));
    }
    // Turns text into reply rows with the parser for commands. The parser expects a command name
    // first, so a dummy "x" is put in front and then dropped: "sgid=1 name=9|sgid=2 name=10" gives
    // two rows with two properties each.
    static std::vector<PropertyMap> rows(std::string_view text) {
        std::vector<PropertyMap> list;
        for (auto& command : parse_commands("x " + std::string(text))) list.push_back(command.params);
        return list;
    }
    static CommandReply refusal(std::int64_t code, std::string text = "no") {
        return std::unexpected(Error{std::move(text), code});
    }
    // The list is read without a check, so the request must have succeeded. The order of the
    // answer is kept, because callers test the sorting.
    std::vector<std::string> names_of(const Result<Json>& list) {
        std::vector<std::string> names;
        for (auto& item : *list) names.push_back(item.at("name"));
        return names;
    }
};

// A server can send a huge catalog of permissions. The program limits its size, because it stores the catalog
// in a file, and pages load it whenever the user's own permissions change.
TEST_F(PermissionRequests, ACatalogWithoutEndIsCutOff) {
    // Two kinds of excess are combined here: one description of 10,000 characters, and 7000
    // permissions where 5000 are kept.
    std::string list = "permid=1 permname=first permdesc=" + std::string(10'000, 'x');
    for (int i = 2; i <= 7000; ++i)
        list += "|permid=" + std::to_string(i) + " permname=i_" + std::to_string(i);
    // The group ends jump between 7000 and 0. If each group listed its range anew, 500 groups
    // could repeat thousands of permissions each, and the size check below would catch that.
    for (int i = 0; i < 1000; ++i) list += "|group_id_end=" + std::to_string(i % 2 ? 0 : 7000);
    replies["permissionlist"] = rows(list);
    // The constructor has already loaded a catalog with one permission. The new connection and the
    // removal of the saved file come before the request, so that the answer is built from the long
    // list.
    hear("initserver aclid=1");
    fs::remove(folder.path / "permission-catalog.json");
    auto catalog = ask("permissions:get-catalog").value();
    EXPECT_EQ(catalog["permissions"].size(), 5000u);
    EXPECT_EQ(catalog["groups"][0]["permissions"].size(), 5000u);
    EXPECT_LT(json_text(catalog).size(), 1'000'000u);
}

TEST_F(PermissionRequests, BecomeCommands) {
    // One row has both `sgid` and `cgid`, so the same reply serves server groups and channel
    // groups.
    replies["servergrouplist"] = replies["channelgrouplist"] = rows("sgid=9 cgid=9 name=New");
    // The channel lacks its "permissions:" prefix, the payload is JSON text, and the command is
    // the complete text that must go out first.
    struct Case {
        const char *channel, *payload, *command;
    };
    // Numbers may come as text with spaces, and fractions are cut off: " 25.9 " becomes 25. Values
    // wrap to 32 bits, so 2147483648 becomes -2147483648. In grant mode the name gets the prefix
    // `i_needed_modify_power_`, and negated and skip are sent as 0 even if the page sets them. A
    // group made from a template or copied is sent as a copy to group 0 with a name, while
    // `copy-values` names an existing target. The group type is 1 unless the page gives one.
    const Case cases[] = {
        {"set-value",
         R"({"subject": {"kind": "client-channel", "clientDatabaseId": 5, "channelId": " 9 "}, "name": "i_x",
             "mode": "value", "value": " 25.9 ", "skip": true})",
         "channelclientaddperm cid=9 cldbid=5 permsid=i_x permvalue=25 permnegated=0 permskip=1"},
        {"set-value",
         R"({"subject": {"kind": "server-group", "groupId": 6}, "name": "i_x", "mode": "grant", "value": -1,
             "negated": true, "skip": true})",
         "servergroupaddperm sgid=6 permsid=i_needed_modify_power_i_x permvalue=-1 permnegated=0 permskip=0"},
        {"set-value",
         R"({"subject": {"kind": "client", "clientDatabaseId": 6}, "name": "i_x", "mode": "value", "value": 2147483648})",
         "clientaddperm cldbid=6 permsid=i_x permvalue=-2147483648 permnegated=0 permskip=0"},
        {"remove-value",
         R"({"subject": {"kind": "channel", "channelId": 4}, "name": "i_x", "mode": "value"})",
         "channeldelperm cid=4 permsid=i_x"},
        {"list-values", R"({"kind": "channel-group", "groupId": 5})", "channelgrouppermlist cgid=5 -permsid"},
        {"copy-values", R"({"target": "channel", "sourceGroupId": 5, "targetGroupId": 8})",
         "channelgroupcopy scgid=5 tcgid=8"},
        {"create-group", R"({"target": "server", "name": " New "})", "servergroupadd name=New type=1"},
        {"create-group", R"({"target": "channel", "name": "New", "type": "2", "templateGroupId": 3})",
         "channelgroupcopy scgid=3 tcgid=0 name=New type=2"},
        {"copy-group", R"({"target": "server", "name": "New", "sourceGroupId": 6})",
         "servergroupcopy ssgid=6 tsgid=0 name=New type=1"},
        {"rename-group", R"({"target": "server", "groupId": 9, "name": "Old"})",
         "servergrouprename sgid=9 name=Old"},
        {"delete-group", R"({"target": "channel", "groupId": 9})", "channelgroupdel cgid=9 force=1"},
        {"add-group-client", R"({"groupId": 6, "clientDatabaseId": "4"})",
         "servergroupaddclient sgid=6 cldbid=4"},
        {"remove-group-client", R"({"groupId": 6, "clientDatabaseId": 4})",
         "servergroupdelclient sgid=6 cldbid=4"},
    };
    for (auto& [channel, payload, command] : cases) {
        // Without this, `commands.at(0)` would be the command of the first case each time. Only
        // the first command is compared, so whatever a request sends after it does not matter
        // here.
        commands.clear();
        auto answer = ask("permissions:" + std::string(channel), *parse_json(payload));
        ASSERT_TRUE(answer) << payload << answer.error().text;
        EXPECT_EQ(commands.at(0), command);
    }
    // Events are not cleared between the cases, so this list covers the whole table in its order.
    // Creating, copying, renaming and deleting a group are announced; changing values or members
    // is not.
    std::vector<std::string> told;
    for (auto& event : events_named("permissions:on-groups-changed"))
        told.push_back(event["reason"].get<std::string>() + " " + event["target"].get<std::string>());
    EXPECT_THAT(told, ElementsAre("create server", "create channel", "copy server", "rename server",
                                  "delete channel"));
}

TEST_F(PermissionRequests, WhatMakesNoSenseIsRefusedAndNeverSent) {
    struct Case {
        const char *channel, *payload, *error;
    };
    // The kind of target is case-sensitive, and a missing one shows up as nothing after the colon.
    // The same happens if the subject's fields stand beside the name and not inside "subject".
    // Numbers must be whole texts: "12a" is not read as 12, and "1,5" is refused although a point
    // is accepted. Id 0 and a name of spaces count as missing or invalid. If several fields are
    // missing, one error is returned: a client in a channel without any ids is refused for its
    // `clientDatabaseId`.
    const Case cases[] = {
        {"list-groups", "{}", "Ungültiges Gruppenziel: "},
        {"list-groups", R"("Server")", "Ungültiges Gruppenziel: Server"},
        {"list-values", R"({"kind": "group"})", "Ungültiges Berechtigungsziel: group"},
        {"list-values", R"({"kind": "client-channel"})", "Ungültiger Wert für clientDatabaseId"},
        {"list-values", R"({"kind": "server-group", "groupId": "12a"})", "Ungültiger Wert für groupId"},
        {"set-value", R"({"kind": "server-group", "groupId": 6})", "Ungültiges Berechtigungsziel: "},
        {"set-value", R"({"subject": {"kind": "channel", "channelId": 1}})", "Berechtigungsname fehlt"},
        {"set-value", R"({"subject": {"kind": "channel", "channelId": 1}, "name": "i_x"})",
         "Ungültiger Berechtigungsmodus"},
        {"set-value",
         R"({"subject": {"kind": "channel", "channelId": 1}, "name": "i_x", "mode": "value", "value": "1,5"})",
         "Ungültiger Berechtigungswert"},
        {"copy-values", R"({"target": "server", "sourceGroupId": 5, "targetGroupId": 5})",
         "Quelle und Zielgruppe müssen unterschiedlich sein"},
        {"create-group", R"({"target": "server", "name": "  "})", "Gruppenname fehlt"},
        {"create-group", R"({"target": "server", "name": "x", "type": 3})", "Ungültiger Gruppentyp"},
        {"rename-group", R"({"target": "server", "groupId": 0, "name": "x"})", "Ungültiger Wert für groupId"},
        {"resolve-client-database-id", "{}", "Client-Datenbank-ID konnte nicht ermittelt werden"},
    };
    for (auto& [channel, payload, error] : cases)
        EXPECT_EQ(ask("permissions:" + std::string(channel), *parse_json(payload)), fail(error)) << payload;
    // Commands are not cleared between the cases, so a single one sent by any of them would fail
    // the test.
    EXPECT_THAT(commands, IsEmpty());
}

TEST_F(PermissionRequests, ValuesComeWithTheirGrantsInTheOrderOfNames) {
    // The server sends a grant as a row of its own, with the prefix before the name. These rows
    // must be joined with the value of the same name, wherever they stand: `i_b` gets 5 from one
    // row and 70 from another. The row without a name is left out, and the value "x" is read as 0.
    replies["servergrouppermlist"] = rows(
        "sgid=6 permsid=i_b permvalue=5 permskip=1|permsid=i_needed_modify_power_i_a "
        "permvalue=75|permsid=I_a "
        "permvalue=x permnegated=1|permsid=i_needed_modify_power_i_b permvalue=70|permvalue=3|permsid=i_c "
        "permvalue=0|"
        "permsid=i_needed_modify_power_i_c permvalue=60");
    const Json subject{{"kind", "server-group"}, {"groupId", 6}};
    // Both `i_a` and `i_c` have value 0 and a grant. `isSet` tells them apart: the server sent a
    // value row for `i_c`, but only a grant for `i_a`. Names that differ only in case stay
    // separate entries.
    EXPECT_EQ(ask("permissions:list-values", subject), parse_json(R"([
        {"name": "I_a", "value": 0, "negated": true, "skip": false},
        {"name": "i_a", "value": 0, "negated": false, "skip": false, "granted": 75},
        {"name": "i_b", "value": 5, "negated": false, "skip": true, "granted": 70},
        {"name": "i_c", "value": 0, "negated": false, "skip": false, "granted": 60, "isSet": true}])"));
    // This code means an empty list to the page, not a failure. Other refusals, such as the next
    // one, become an error that names the group and ends with the server's own text.
    replies["servergrouppermlist"] = refusal(1281);
    EXPECT_EQ(ask("permissions:list-values", subject), Json::array());
    replies["servergrouppermlist"] = refusal(2560, "invalid group ID");
    EXPECT_THAT(ask("permissions:list-values", subject).error().text,
                testing::AllOf(testing::StartsWith("Server-Gruppe #6 wurde vom Server nicht gefunden."),
                               testing::EndsWith("(invalid group ID)")));
}

TEST_F(PermissionRequests, GroupsAreThoseThatTheUserMayEditInTheirOrder) {
    replies["servergrouplist"] = rows(
        "sgid=1 name=9|sgid=2 name=10|sgid=3 name=!|sgid=4 name=b|sgid=5 name=B|sgid=6 name=Last "
        "sortid=1|sgid=7 "
        "name=Template type=0|sgid=8 name=Query type=2|sgid=0 name=None");
    // Groups are sorted by `sortid` first, where a missing one comes before 1, so "Last" is at the
    // end. Names are compared as text, which puts "10" before "9", and "B" comes before "b"
    // although the server sent it later. Group 0 and the groups of types 0 and 2 are left out.
    EXPECT_THAT(names_of(ask("permissions:list-groups", "server")),
                ElementsAre("!", "10", "9", "B", "b", "Last"));
    // Id 7 is `b_serverinstance_modify_templates` in the catalog that the constructor loaded. With
    // it the template group appears without a new request, so the cached list must hold hidden
    // groups too, and the filter must run on each answer.
    hear("notifyclientneededpermissions permid=7 permvalue=1");
    EXPECT_THAT(names_of(ask("permissions:list-groups", "server")), testing::Contains("Template"));
    EXPECT_THAT(commands, ElementsAre("servergrouplist"));  // the second request uses the cached list

    // A new list replaces the old one, and removes groups that the server has deleted. If the server refuses,
    // the program keeps the old list.
    replies["servergrouplist"] = rows("sgid=1 name=One");
    // The flag `live` makes the program ask the server although it has a cached list.
    EXPECT_THAT(names_of(ask("permissions:list-groups", {{"target", "server"}, {"live", true}})),
                ElementsAre("One"));
    replies["servergrouplist"] = refusal(2568);
    // The request still succeeds, so a page cannot tell from this answer that the server refused.
    EXPECT_THAT(names_of(ask("permissions:list-groups", {{"target", "server"}, {"live", true}})),
                ElementsAre("One"));
}

TEST_F(PermissionRequests, OfTwoGroupsWithTheSameNameTheNewOneIsReturned) {
    // The reply to the command that adds the group is empty, so the new id has to be found in the
    // list by name. Groups 9 and 12 both match, and the later one with the higher id is taken.
    // Group 13 has another name and must not be chosen for being the newest.
    replies["servergrouplist"] = rows("sgid=9 name=Crew|sgid=12 name=Crew|sgid=13 name=Guest");
    auto made = ask("permissions:create-group", {{"target", "server"}, {"name", "Crew"}});
    EXPECT_EQ(made->at("id"), 12);
}

TEST_F(PermissionRequests, NamesOfMembersHaveNoInvisibleCharacters) {
    // The name starts with a character that reverses the direction of text and ends with a space
    // of no width. Either could make a name look like another one.
    replies["servergroupclientlist"] = rows("cldbid=4 client_nickname=\u202eAnna\u200b");
    EXPECT_EQ(ask("permissions:list-group-clients", {{"groupId", 6}})->at(0).at("nickname"), "Anna");
}

TEST_F(PermissionRequests, PagesHearOfAGroupThatMovesUnlessTheyMovedIt) {
    // Returns the number of events that this one notification causes, since older events are
    // cleared first.
    auto reasons = [&](std::string_view news) {
        emitted.clear();
        hear(news);
        return events_named("permissions:on-groups-changed").size();
    };
    // The first list has nothing to be compared with, so it causes no event. The next one moves
    // the group from 3 to 4 and causes one.
    EXPECT_EQ(reasons("notifyservergrouplist sgid=6 name=Admin sortid=3"), 0u);
    EXPECT_EQ(reasons("notifyservergrouplist sgid=6 name=Admin sortid=4"), 1u);
    // The empty default reply means success, so the program stores the new position 7 at once. The
    // server's notification then brings a position that is already known, and pages are not told
    // again.
    ask("permissions:set-value", {{"subject", {{"kind", "server-group"}, {"groupId", 6}}},
                                  {"name", "i_group_sort_id"},
                                  {"mode", "value"},
                                  {"value", 7}});
    EXPECT_EQ(tab->session.server_groups.find(6)->at("sortid"), "7");
    EXPECT_EQ(reasons("notifyservergrouplist sgid=6 name=Admin sortid=7"), 0u);
}

TEST_F(PermissionRequests, PagesHearOfAGroupThatSomebodyElseAddsOrRenames) {
    // Runs one second longer than `hear` does, so that events which come after a delay are counted
    // too.
    auto changed = [&](std::string_view news) {
        emitted.clear();
        hear(news);
        runtime.run_for(seconds(1));
        std::vector<int> ids;
        for (auto& event : events_named("permissions:on-groups-changed")) ids.push_back(event["groupId"]);
        return ids;
    };
    EXPECT_THAT(changed("notifyservergrouplist sgid=6 name=Admin|sgid=7 name=Crew"), IsEmpty());
    EXPECT_THAT(changed("notifyservergrouplist sgid=6 name=Admin|sgid=7 name=Crew"), IsEmpty());
    // Group 7 has a new name and group 8 was not there before. Group 6 is unchanged and must not
    // be reported, although it is in the same notification.
    EXPECT_THAT(changed("notifyservergrouplist sgid=6 name=Admin|sgid=7 name=Pilots|sgid=8 name=Guest"),
                ElementsAre(7, 8));
}

TEST_F(PermissionRequests, AGroupThatSomebodyElseDeletesIsGone) {
    hear("notifyservergrouplist sgid=6 name=Admin|sgid=7 name=Crew|sgid=8 name=Guest");
    runtime.run_for(seconds(1));
    EXPECT_THAT(commands, IsEmpty());
    // The reply must be ready before the notification, because a list without group 7 makes the
    // program ask the server for its groups.
    replies["servergrouplist"] = rows("sgid=6 name=Admin|sgid=8 name=Guest");
    hear("notifyservergrouplist sgid=6 name=Admin|sgid=8 name=Guest");
    runtime.run_for(seconds(1));
    EXPECT_THAT(commands, ElementsAre("servergrouplist"));
    // The group must be gone from the tab's own state as well, not only be reported to pages.
    EXPECT_EQ(tab->session.server_groups.find(7), nullptr);
    auto told = events_named("permissions:on-groups-changed");
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0]["groupId"], 7);

    // Some servers do not tell clients when a group is deleted. The program finds out when a page loads the
    // list again.
    replies["servergrouplist"] = rows("sgid=6 name=Admin");
    // The first request finds that group 8 is missing and tells pages. The second gets the same
    // list and must stay silent, so there are two events in all: the earlier one for group 7 and
    // one for group 8.
    for (int i = 0; i < 2; ++i) ask("permissions:list-groups", {{"target", "server"}, {"live", true}});
    told = events_named("permissions:on-groups-changed");
    ASSERT_EQ(told.size(), 2u);
    EXPECT_EQ(told[1]["groupId"], 8);
}

TEST_F(PermissionRequests, OwnValuesAreKnownByTheNamesOfThisServer) {
    auto own = [&] { return ask("permissions:get-own")->at("values"); };
    // Id 7 gets its name from the catalog, while 9 brings its own. Ids 8 and 0 have no name in
    // either place, so they are missing from the values.
    hear(
        "notifyclientneededpermissions permid=7 permvalue=1|permid=8 permvalue=-1|permid=9 permsid=i_z "
        "permvalue=2|permid=0 permvalue=9");
    EXPECT_EQ(events_named("permissions:on-own-changed").size(), 3u);
    EXPECT_EQ(own(), (Json{{"b_serverinstance_modify_templates", 1}, {"i_z", 2}}));

    // The tab connects to another server, which uses the same ids for other permissions. Until this server
    // has sent its catalog of permissions, the program still uses the names from the previous server's
    // catalog.
    tab->session.state = TabState::connecting;
    // A new connection forgets the values of the old one: `i_z` is not in the next answer.
    hear("initserver virtualserver_name=Other aclid=1");
    hear("notifyclientneededpermissions permid=7 permvalue=1");
    // The new catalog is ready at the server, but it is not used while the tab is still
    // connecting.
    replies["permissionlist"] = rows("permid=7 permname=b_other");
    EXPECT_EQ(own(), (Json{{"b_serverinstance_modify_templates", 1}}));
    tab->session.state = TabState::connected;
    emitted.clear();
    // The first request after connecting leads to the new catalog, and its own answer is not
    // looked at. The event tells pages to ask again, and the next answer has the new name for the
    // same id 7.
    own();
    EXPECT_EQ(events_named("permissions:on-own-changed").size(), 1u);
    EXPECT_EQ(own(), (Json{{"b_other", 1}}));
    EXPECT_EQ(permission_name(*tab, 7), "b_other");

    // Without a tab, the own values are reported as unknown, which differs from a known but empty
    // set. The catalog request fails instead.
    registry.tabs.clear();
    registry.active.reset();
    EXPECT_EQ(ask("permissions:get-own"), (Json{{"known", false}, {"values", Json::object()}}));
    EXPECT_EQ(ask("permissions:get-catalog"), fail("Nicht mit einem Server verbunden"));
}

TEST(SavedPermissionCatalog, OnlyItsOptionalPartsMayBeMissing) {
    TemporaryFolder folder;
    // Writes a file around the given parts, loads it and returns the groups as text, or "none" if
    // the whole catalog was refused. The default permission has no description, so each case also
    // shows that this part is optional.
    auto load = [&](const char* groups, const char* permissions = R"([{"id": 7, "name": "b_x"}])") {
        std::string text = R"({"version": 1, "catalog": {"groups": )" + std::string(groups) +
                           R"(, "permissions": )" + permissions + "}}";
        EXPECT_TRUE(write_file(folder.path / "permission-catalog.json", text));
        auto catalog = load_permission_catalog(folder.path);
        return catalog ? json_text(catalog_to_json(*catalog)["groups"]) : "none";
    };
    EXPECT_EQ(load("[]"), "[]");
    // A group may be saved as an object or as an array of its parts in fixed order. Missing
    // children and permissions become empty lists, and an unknown key is ignored.
    const char* plain = R"([{"children":[],"id":"g","name":"G","permissions":[]}])";
    for (auto groups : {R"([{"id": "g", "name": "G", "more": 1}])", R"([["g", "G"]])"})
        EXPECT_EQ(load(groups), plain);
    EXPECT_THAT(load(R"([{"id": "g", "name": "G", "children": [{"id": "h", "name": "H"}]}])"),
                testing::HasSubstr(R"("id":"h")"));
    // A missing name, an array that is too short or too long, a key in the wrong case, and null in
    // place of a list each make the whole catalog invalid. An optional part may be absent, but not
    // null.
    for (auto groups :
         {R"([{"id": "g"}])", R"([["g"]])", R"([["g", "G", [], [], 1]])", R"([{"ID": "g", "name": "G"}])",
          R"([{"id": "g", "name": "G", "permissions": null}])", "null"})
        EXPECT_EQ(load(groups), "none") << groups;
    // The id must be written as an integer: neither 7.0 nor "7" is converted.
    for (auto permissions : {R"([{"id": 7.0, "name": "x"}])", R"([{"id": "7", "name": "x"}])",
                             R"([{"id": 7}])", R"([{"id": 7, "name": "x", "description": null}])"})
        EXPECT_EQ(load("[]", permissions), "none") << permissions;
}

TEST_F(PermissionRequests, PeopleAreFoundByWhateverTheServerTells) {
    // The empty `client_nickname` makes the program use `name`. The row with id 0 is dropped, and
    // fields that the server did not send are left out of the answer, so client 8 has only its id.
    replies["servergroupclientlist"] =
        rows("cldbid=7 cluid=u client_nickname= name=Ann|cldbid=0 name=x|cldbid=8");
    EXPECT_EQ(ask("permissions:list-group-clients", {{"groupId", 6}}), parse_json(R"([
        {"clientDatabaseId": 7, "uniqueId": "u", "nickname": "Ann"}, {"clientDatabaseId": 8}])"));

    auto find = [&] {
        return ask("permissions:resolve-client-database-id", {{"clientId", 3}, {"uniqueId", "u"}});
    };
    const Json found{{"clientDatabaseId", 5}};
    // The first row belongs to another client. The program must pick the row with the requested
    // `clid` 3, which gives 5 and not 9.
    replies["clientinfo"] = rows("clid=4 client_database_id=9|clid=3 client_database_id=5");
    EXPECT_EQ(find(), found);
    // If this command is refused, the unique id is used to ask in another way.
    replies["clientinfo"] = refusal(512);
    replies["clientgetdbidfromuid"] = rows("cldbid=5");
    EXPECT_EQ(find(), found);
    replies["clientgetdbidfromuid"] = refusal(1281);
    // With both commands refused, the answer comes from what the tab already knows about client 3.
    tab->session.clients.merge({{"clid", "3"}, {"client_database_id", "5"}});
    EXPECT_EQ(find(), found);
}

}  // namespace
}  // namespace kq
