#pragma once

#include "server/test_server.h"

namespace kq {

using DatabaseId = std::uint64_t;
using GroupId = std::uint64_t;

// A person whom the server has seen at least once. The database id belongs to the person's unique identifier,
// and stays the same for all visits.
struct Person {
    PropertyMap properties;                       // named as in the answer to "clientdbinfo"
    std::set<GroupId> groups;                     // server groups; empty = only the default group
    std::map<ChannelId, GroupId> channel_groups;  // only where it is not the default group
    std::string hardware_id;                      // only "clientdbfind -details" shows it
};

struct People {
    std::map<DatabaseId, Person> known;
    std::unordered_map<std::string, DatabaseId> ids;  // by unique identifier
    DatabaseId last_id = 0;
    bool administered = false;  // the first visitor has become administrator
};

// Finds the person, or adds them to the database.
Person& meet(TestServer& server, const std::string& unique_id, const std::string& nickname);
void add_former_visitors(TestServer& server, std::int64_t count);  // adds people who never come back
Person* find_person(TestServer& server, DatabaseId id);            // null = was never on this server
DatabaseId database_id(TestServer& server, ClientId client);
std::vector<ClientId> visits(TestServer& server, DatabaseId id);  // the person's clients that are online

// The person's server groups. A person without any group is in the default group.
std::set<GroupId> server_groups_of(TestServer& server, DatabaseId id);
GroupId channel_group_of(TestServer& server, DatabaseId id, ChannelId channel);
std::string listed(const std::set<GroupId>& groups);  // like "6,7"

// Adds a person to a server group or removes them, and tells everybody. Does not check rights: callers do.
void set_membership(TestServer& server, DatabaseId id, GroupId group, bool member, ClientId invoker);
void set_channel_group(TestServer& server, DatabaseId id, ChannelId channel, GroupId group, ClientId invoker);

}  // namespace kq
