#pragma once

#include <compare>

#include "server/people.h"

namespace kq {

inline constexpr std::string_view grant_prefix = "i_needed_modify_power_";
inline constexpr std::uint64_t grant_bit = 1 << 15;  // set in a permission's id = the id of its grant

struct PermissionValue {
    std::int64_t value = 0;
    bool negated = false, skip = false;
};
// The values of permissions, by name. The grant of a permission is an entry of its own, under the name with
// `grant_prefix`.
using PermissionValues = std::map<std::string, PermissionValue, std::less<>>;

// Who or what a permission is set for. The numbers of the kinds are those that "permoverview" sends.
struct Holder {
    enum Kind { server_group, client, channel, channel_group, channel_client } kind = server_group;
    std::uint64_t id = 0;      // the id of the group, person or channel
    std::uint64_t person = 0;  // for `channel_client`: the person in that channel
    auto operator<=>(const Holder&) const = default;
};

// All permissions of a server, in the sections that permission editors show. An empty section is a heading
// for the sections after it.
using PermissionRanges = std::vector<std::vector<std::string>>;
struct UsualPermissions {
    PermissionRanges ranges;
    std::map<Holder, PermissionValues> values;  // those of the default groups
};
UsualPermissions usual_permissions();
inline constexpr GroupId administrators = 6;

// The permissions of a group that the list of groups also shows, with the names that they have there.
inline constexpr std::pair<const char*, const char*> listed_values[] = {
    {"i_icon_id", "iconid"},
    {"i_group_sort_id", "sortid"},
    {"i_group_show_name_in_tree", "namemode"},
    {"i_group_needed_modify_power", "n_modifyp"},
    {"i_group_needed_member_add_power", "n_member_addp"},
    {"i_group_needed_member_remove_power", "n_member_removep"},
};
void show_listed_values(TestServer& server, const Holder& holder);

struct Permissions {
    PermissionRanges ranges;
    std::unordered_map<std::string, std::uint64_t> ids;
    std::map<Holder, PermissionValues> values;
    // The permissions that each client was last told, with their values.
    std::map<ClientId, std::map<std::uint64_t, std::int64_t>> told;
};
Permissions& permissions(TestServer& server);
// Adds made-up permissions, for tests of long lists. Call it before a client asks for the permissions.
void make_up_permissions(TestServer& server, int count);

// 0 = unknown; ids of grants contain `grant_bit`
std::uint64_t permission_id(TestServer& server, std::string_view name);

// The value of a permission that counts for a person in a channel. Of the person's server groups the highest
// value counts, or the lowest negated one. The person's own value replaces it. Then the values of the channel
// and of the channel group replace it, unless its skip flag is set. A value for this person in this channel
// always wins.
std::optional<PermissionValue> effective_permission(TestServer& server, DatabaseId person, ChannelId channel,
                                                    std::string_view name);

// Tells each client which of its permissions have changed, including those that fell to 0.
void tell_permissions(TestServer& server);
void tell_permissions(TestServer& server, ClientId client);

}  // namespace kq
