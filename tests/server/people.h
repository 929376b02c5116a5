#pragma once

#include "server/test_server.h"

namespace kq {

using DatabaseId = std::uint64_t;
using GroupId = std::uint64_t;

// A person who has been on the server at least once. Each unique identifier has its own database id, which
// never changes.
struct Person {
    PropertyMap properties;                       // names as in "clientdbinfo"
    std::set<GroupId> groups;                     // server groups; empty = only the default group
    std::map<ChannelId, GroupId> channel_groups;  // without the default group
    std::string hardware_id;                      // only for "clientdbfind -details"
};

struct People {
    std::map<DatabaseId, Person> known;
    std::unordered_map<std::string, DatabaseId> ids;  // ids by unique identifier
    DatabaseId last_id = 0;
    bool administered = false;  // whether somebody has already become the administrator
};

// Returns the person with this unique identifier. A new person is added to the database.
Person& meet(TestServer& server, const std::string& unique_id, const std::string& nickname);
// Adds `count` people to the database. They are never online.
void add_former_visitors(TestServer& server, std::int64_t count);
Person* find_person(TestServer& server, DatabaseId id);  // null = never on this server
DatabaseId database_id(TestServer& server, ClientId client);
std::vector<ClientId> visits(TestServer& server, DatabaseId id);  // the person's online clients

// Returns the person's server groups. A person without any group is in the default group.
std::set<GroupId> server_groups_of(TestServer& server, DatabaseId id);
GroupId channel_group_of(TestServer& server, DatabaseId id, ChannelId channel);
std::string listed(const std::set<GroupId>& groups);  // the ids of the groups as text, like "6,7"

// Adds a person to a server group or removes them, and tells all clients. The caller must check the rights.
void set_membership(TestServer& server, DatabaseId id, GroupId group, bool member, ClientId invoker);
void set_channel_group(TestServer& server, DatabaseId id, ChannelId channel, GroupId group, ClientId invoker);

}  // namespace kq
