#pragma once

#include <compare>

#include "server/people.h"

namespace kq {

inline constexpr std::string_view grant_prefix = "i_needed_modify_power_";
// Each permission has a grant: a second permission, which decides who may change the first one. The grant has
// the same id as its permission, but with this bit set.
inline constexpr std::uint64_t grant_bit = 1 << 15;

struct PermissionValue {
    std::int64_t value = 0;
    bool negated = false, skip = false;
};
// The values of permissions, by name. Each permission also has a grant, which decides who may change the
// permission. The grant has its own entry, whose name is `grant_prefix` and the permission's name.
using PermissionValues = std::map<std::string, PermissionValue, std::less<>>;

// The group, person or channel to which a permission's value belongs. The protocol sends the numbers of
// `Kind` in its answer to "permoverview", so their order must not change.
struct Holder {
    enum Kind { server_group, client, channel, channel_group, channel_client } kind = server_group;
    std::uint64_t id = 0;      // the id of the group, person or channel
    std::uint64_t person = 0;  // for `channel_client`: the person in that channel
    auto operator<=>(const Holder&) const = default;
};

// All permissions of a server, in the sections of permission editors. An empty section marks the beginning of
// a category.
using PermissionRanges = std::vector<std::vector<std::string>>;
struct UsualPermissions {
    PermissionRanges ranges;
    std::map<Holder, PermissionValues> values;  // the default groups' values
};
UsualPermissions usual_permissions();
inline constexpr GroupId administrators = 6;

// When the server lists groups, it also sends these permission values of each group, under short names. Each
// pair contains the permission's name and the short name.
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
    // The permission values that the server has last sent to each client.
    std::map<ClientId, std::map<std::uint64_t, std::int64_t>> told;
};
Permissions& permissions(TestServer& server);
// Adds permissions with generated names, to test long lists. Call this before a client loads the permissions.
void make_up_permissions(TestServer& server, int count);

// Returns the id of a permission, or 0 if the name is unknown. A permission's grant, which decides who may
// change the permission, has the same id with `grant_bit`.
std::uint64_t permission_id(TestServer& server, std::string_view name);

// Returns the value of a permission for a person in a channel. The function looks for a value in these
// places, in this order. Each value that it finds replaces the previous one.
// 1. the person's server groups: the highest value, or the lowest negated one if there are negated values
// 2. the person's own value
// 3. the channel, then the person's channel group; left out if the value so far has the skip flag
// 4. the value for this person in this channel
std::optional<PermissionValue> effective_permission(TestServer& server, DatabaseId person, ChannelId channel,
                                                    std::string_view name);

// Sends each client its changed permissions, including those that are now 0.
void tell_permissions(TestServer& server);
void tell_permissions(TestServer& server, ClientId client);

}  // namespace kq
