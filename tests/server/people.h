#pragma once

#include "server/test_server.h"

namespace kq {

using DatabaseId = std::uint64_t;
using GroupId = std::uint64_t;

// Somebody whom the server has seen at least once. His database id belongs to his unique identifier and
// outlives his visits.
struct Person {
    PropertyMap properties;                       // as "clientdbinfo" shows them
    std::set<GroupId> groups;                     // server groups; none = the default one
    std::map<ChannelId, GroupId> channel_groups;  // where it is not the default one
    std::string hardware_id;                      // only "clientdbfind -details" tells it
};

struct People {
    std::map<DatabaseId, Person> known;
    std::unordered_map<std::string, DatabaseId> ids;  // by unique identifier
    DatabaseId last_id = 0;
    bool administered = false;  // the first stranger has come
};

// Knows him from now on.
Person& meet(TestServer& server, const std::string& unique_id, const std::string& nickname);
void add_former_visitors(TestServer& server, std::int64_t count);  // who are gone for good
Person* find_person(TestServer& server, DatabaseId id);            // null when he has never been here
DatabaseId database_id(TestServer& server, ClientId client);
std::vector<ClientId> visits(TestServer& server, DatabaseId id);  // those of his clients that are online

std::set<GroupId> server_groups_of(TestServer& server, DatabaseId id);  // with the default one
GroupId channel_group_of(TestServer& server, DatabaseId id, ChannelId channel);
std::string listed(const std::set<GroupId>& groups);  // "6,7"

// Puts him into a server group or takes him out, and tells everybody. Knows no right: who may do this is
// decided before.
void set_membership(TestServer& server, DatabaseId id, GroupId group, bool member, ClientId invoker);
void set_channel_group(TestServer& server, DatabaseId id, ChannelId channel, GroupId group, ClientId invoker);

}  // namespace kq
