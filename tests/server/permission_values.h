#pragma once

#include <compare>

#include "server/people.h"

namespace kq {

inline constexpr std::string_view grant_prefix = "i_needed_modify_power_";
inline constexpr std::uint64_t grant_bit = 1 << 15;  // in the id of a permission: its grant is meant

struct PermissionValue {
    std::int64_t value = 0;
    bool negated = false, skip = false;
};
// By name. The grant of a permission is a value of its own, under its name with the prefix.
using PermissionValues = std::map<std::string, PermissionValue, std::less<>>;

// Who or what values belong to. The numbers are those of the permission overview.
struct Holder {
    enum Kind { server_group, client, channel, channel_group, channel_client } kind = server_group;
    std::uint64_t id = 0;      // of the group, the person or the channel
    std::uint64_t person = 0;  // in a channel
    auto operator<=>(const Holder&) const = default;
};

// The permissions that a server knows, in the ranges under which editors show them. An empty range is a
// heading for those after it.
using PermissionRanges = std::vector<std::vector<std::string>>;
struct UsualPermissions {
    PermissionRanges ranges;
    std::map<Holder, PermissionValues> values;  // of the usual groups
};
UsualPermissions usual_permissions();
inline constexpr GroupId administrators = 6;

// Values of a group that stand in the list of groups, too.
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
    std::map<ClientId, std::map<std::uint64_t, std::int64_t>> told;  // what clients know of theirs
};
Permissions& permissions(TestServer& server);
// For tests of long lists; before anybody has asked for them.
void make_up_permissions(TestServer& server, int count);

std::uint64_t permission_id(TestServer& server, std::string_view name);  // 0 = unknown; grants have the bit

// What somebody has in a channel: the highest value of his server groups, or the lowest negated one; his own
// value counts more, then that of the channel and of his channel group, unless the values before forbid it by
// their skip flag, and most of all his own in this channel.
std::optional<PermissionValue> effective_permission(TestServer& server, DatabaseId person, ChannelId channel,
                                                    std::string_view name);

// Tells every client what has changed of his permissions, also what fell to 0.
void tell_permissions(TestServer& server);
void tell_permissions(TestServer& server, ClientId client);

}  // namespace kq
