/*
 * Keeps a record for each person, apart from the clients that are online now; the property
 * "client_database_id" links the two. `meet` creates or refreshes a record at a visit, and the
 * commands that search all go through `find_people`. Group changes are stored in the record first
 * and then copied to the person's online clients, whose viewers are told. The default groups are
 * not stored but filled in when somebody asks.
 */
#include "server/people.h"

#include "base/text.h"
#include "protocol/identity.h"
#include "server/commands.h"
#include "server/permission_values.h"

// Manages all people who have ever been on the server, and their groups.

namespace kq {
namespace {

// The protocol has two names for some properties of a person, like "cldbid" and "client_database_id". Each
// row contains both, because some commands use the one and some the other.
PropertyMap database_row(const Person& person) {
    // Works on a copy, so the second names and the columns that a command adds do not get into the
    // database.
    auto row = person.properties;
    row["cldbid"] = row["client_database_id"];
    row["cluid"] = row["client_unique_identifier"];
    row["name"] = row["client_nickname"];
    return row;
}

// Answers a command with the data of all people for whom `test` returns true. `test` gets a person's data.
template <class Test>
Refusal find_people(CommandCall& call, std::string_view answer, Test test) {
    std::vector<PropertyMap> rows;
    // Goes through the people in the order of their ids and calls `test` once for each. `test` may
    // also add columns to the row, and these are sent.
    for (auto& [id, person] : call.server.of<People>().known)
        if (auto row = database_row(person); test(row)) rows.push_back(std::move(row));
    if (rows.empty()) return no_result;
    call.server.answer(call.client, answer, rows);
    return ok;
}

Refusal list_people(CommandCall& call) {
    auto start = number_of(call.params, "start"), count = number_of(call.params, "duration");
    auto all = call.server.of<People>().known.size();
    std::uint64_t place = 0;
    return find_people(call, "notifyclientdblist", [&](auto& row) {
        auto at = place++;
        if (call.params.contains("-count")) row["count"] = std::to_string(all);
        // Sends one page: start 10 and duration 5 give the places 10 to 14, and duration 0 sets no
        // limit. `at >= start` must be checked first, because the unsigned `at - start` would wrap
        // around below zero.
        return at >= start && (!count || at - start < count);
    });
}

Refusal search_people(CommandCall& call) {
    bool by_uid = call.params.contains("-uid");
    auto pattern = lower(text_of(call.params, "pattern"));
    // Clients may send "%" as a wildcard. A name is found by any part of it anyway, so "%Rain%"
    // becomes "rain" and also finds "Rainer". A unique identifier must match as a whole, apart
    // from upper and lower case.
    std::erase(pattern, '%');
    return find_people(call, "notifyclientdbfind", [&](auto& row) {
        // The row comes from the same database, so the person exists and the pointer is not null.
        if (call.params.contains("-details"))
            row["client_hwid"] = find_person(call.server, number_of(row, "cldbid"))->hardware_id;
        return by_uid ? lower(row["cluid"]) == pattern : lower(row["name"]).contains(pattern);
    });
}

Refusal show_person(CommandCall& call) {
    return find_people(call, "notifyclientdbinfo",
                       [&](auto& row) { return row["cldbid"] == text_of(call.params, "cldbid"); });
}

Refusal delete_person(CommandCall& call) {
    auto id = number_of(call.params, "cldbid");
    auto& [known, ids, last_id, administered] = call.server.of<People>();
    auto person = known.find(id);
    if (person == known.end()) return no_result;
    if (!visits(call.server, id).empty()) return {516, "client is online"};
    // The identifier is read from the record, so this comes before the record is erased. If it
    // stayed in `ids`, `meet` would take a returning person for a known one and not fill in a new
    // record. `last_id` stays as it is, so the id is not given out again.
    ids.erase(person->second.properties["client_unique_identifier"]);
    known.erase(person);
    return ok;
}

Refusal find_by_uid(CommandCall& call, std::string_view answer) {
    // Unlike `search_people`, this respects upper and lower case.
    return find_people(call, answer,
                       [&](auto& row) { return row["cluid"] == text_of(call.params, "cluid"); });
}

Refusal list_members(CommandCall& call) {
    auto group = number_of(call.params, "sgid");
    return find_people(call, "notifyservergroupclientlist", [&](auto& row) {
        // Asks `server_groups_of` instead of reading the record, so the list of the default group
        // contains the people without any group.
        return server_groups_of(call.server, number_of(row, "cldbid")).contains(group);
    });
}

}  // namespace

std::string listed(const std::set<GroupId>& groups) {
    std::string text;
    for (auto group : groups) text += (text.empty() ? "" : ",") + std::to_string(group);
    return text;
}

// Call this once per visit, because each call counts a connection and renews the nickname and the
// time. The reference stays valid until the person is deleted, since a map does not move its
// entries.
Person& meet(TestServer& server, const std::string& unique_id, const std::string& nickname) {
    auto& [known, ids, last_id, administered] = server.of<People>();
    // Creates an entry with the id 0 for an unknown identifier, and 0 marks a new person. Real ids
    // therefore start at 1, and `database_id` can return 0 for a client that is not there.
    auto& id = ids[unique_id];
    if (!id) {
        id = ++last_id;
        known[id].properties = {{"client_database_id", std::to_string(id)},
                                {"client_unique_identifier", unique_id},
                                {"client_created", std::to_string(server.wall_time())},
                                {"client_description", ""},
                                {"client_lastip", "127.0.0.1"}};
    }
    auto& properties = known[id].properties;
    properties["client_nickname"] = nickname;
    properties["client_lastconnected"] = std::to_string(server.wall_time());
    properties["client_totalconnections"] =
        std::to_string(number_of(properties, "client_totalconnections") + 1);
    return known[id];
}

// Gives the visitors different histories. Visitor 3 was last here 3 half days (36 hours) ago, came
// first 3 days before that, and has 4 connections. These values replace those that `meet` has just
// set for a visit now. The identifier is made from the name, so a second call refreshes the same
// people instead of adding others.
void add_former_visitors(TestServer& server, std::int64_t count) {
    constexpr std::int64_t day = 86'400;
    for (std::int64_t i = 1; i <= count; ++i) {
        auto name = "Visitor " + std::to_string(i);
        auto& properties = meet(server, unique_id_of("made up: " + name), name).properties;
        auto last = server.wall_time() - i * day / 2;
        properties["client_created"] = std::to_string(last - i % 90 * day);
        properties["client_lastconnected"] = std::to_string(last);
        properties["client_totalconnections"] = std::to_string(i % 90 + 1);
        properties["client_lastip"] = "192.0.2." + std::to_string(i % 255);
    }
}

Person* find_person(TestServer& server, DatabaseId id) {
    auto& known = server.of<People>().known;
    auto found = known.find(id);
    return found == known.end() ? nullptr : &found->second;
}

DatabaseId database_id(TestServer& server, ClientId client) {
    auto found = server.world.clients.find(client);
    return found == server.world.clients.end() ? 0
                                               : number_of(found->second.properties, "client_database_id");
}

// A person can be online several times, so one database id can have several clients.
std::vector<ClientId> visits(TestServer& server, DatabaseId id) {
    std::vector<ClientId> clients;
    for (auto& [client, someone] : server.world.clients)
        if (number_of(someone.properties, "client_database_id") == id) clients.push_back(client);
    return clients;
}

std::set<GroupId> server_groups_of(TestServer& server, DatabaseId id) {
    auto* person = find_person(server, id);
    if (person && !person->groups.empty()) return person->groups;
    // Reads the default group from the server's properties at each call, so a new default applies
    // at once to all people without a group.
    return {number_of(server.world.server, "virtualserver_default_server_group")};
}

GroupId channel_group_of(TestServer& server, DatabaseId id, ChannelId channel) {
    if (auto* person = find_person(server, id))
        if (auto group = person->channel_groups.find(channel); group != person->channel_groups.end())
            return group->second;
    return number_of(server.world.server, "virtualserver_default_channel_group");
}

// Membership in the default group cannot be set, because it follows from having no other group.
// The record changes before the loop, since `server_groups_of` reads it there. If group 6 was the
// person's only one and is removed, their clients show the default group afterwards.
void set_membership(TestServer& server, DatabaseId id, GroupId group, bool member, ClientId invoker) {
    auto* person = find_person(server, id);
    if (!person || group == number_of(server.world.server, "virtualserver_default_server_group")) return;
    if (member)
        person->groups.insert(group);
    else
        person->groups.erase(group);
    for (auto client : visits(server, id)) {
        server.tell_viewers(
            client, (member ? "notifyservergroupclientadded clid=" : "notifyservergroupclientdeleted clid=") +
                        std::to_string(client) + " sgid=" + std::to_string(group) +
                        server.signature(invoker));
        // A person who is in no other group is in the default group.
        server.update(client, {{"client_servergroups", listed(server_groups_of(server, id))}});
        tell_permissions(server, client);
    }
}

void set_channel_group(TestServer& server, DatabaseId id, ChannelId channel, GroupId group,
                       ClientId invoker) {
    auto* person = find_person(server, id);
    if (!person) return;
    // The group is remembered for this channel even if the person is offline or elsewhere.
    person->channel_groups[channel] = group;
    for (auto client : visits(server, id)) {
        auto& someone = server.world.clients[client];
        // A client shows only the group of the channel it is in, so visits in other channels stay
        // unchanged and nobody is told about them.
        if (someone.channel != channel) continue;
        someone.properties["client_channel_group_id"] = std::to_string(group);
        server.tell_viewers(client, "notifyclientchannelgroupchanged clid=" + std::to_string(client) +
                                        " cgid=" + std::to_string(group) + " cid=" + std::to_string(channel) +
                                        server.signature(invoker));
        tell_permissions(server, client);
    }
}

// The two commands that search by unique identifier send the same rows and differ only in the name
// of the answer.
const Actions people_commands = {
    {"clientdbdelete", delete_person},
    {"clientdbfind", search_people},
    {"clientdbinfo", show_person},
    {"clientdblist", list_people},
    {"clientgetdbidfromuid", [](CommandCall& call) { return find_by_uid(call, "notifyclientdbidfromuid"); }},
    {"clientgetnamefromuid", [](CommandCall& call) { return find_by_uid(call, "notifyclientnamefromuid"); }},
    {"servergroupclientlist", list_members},
};

}  // namespace kq
