#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "protocol/command.h"
#include "session/requests.h"

namespace kq {

// Converts values of permissions between the forms of pages and of servers. These functions keep no state.

// The right to give a permission to others (the "grant") is another permission on the server. Its name has
// this prefix.
inline constexpr std::string_view grant_prefix = "i_needed_modify_power_";

Result<std::int64_t> require_positive_int(const Json& payload, std::string_view key);
// Reads the whole number at the beginning of a text, and ignores what follows it.
std::optional<std::int64_t> parse_wire_int(std::string_view text);
// Both functions look for the properties `keys` in this order, and return the first one that the row has. If
// this property is no number, `first_int` returns nothing, and does not try the next one.
std::optional<std::int64_t> first_int(const PropertyMap& row, std::initializer_list<const char*> keys);
const std::string* first_text(const PropertyMap& row, std::initializer_list<const char*> keys);

// Servers store 32 bits of a value, so larger values wrap around.
std::int32_t wire_value(double value);

// The group, channel or person that has a permission's value.
struct PermissionTarget {
    enum Kind { server_group, channel_group, channel, client, client_channel } kind = server_group;
    std::int64_t id = 0;          // of the group, the channel or the person
    std::int64_t channel_id = 0;  // only for a person in a channel
    bool is_group() const { return kind == server_group || kind == channel_group; }
};
Result<PermissionTarget> parse_permission_target(const Json& payload);  // {"kind", "groupId" or other ids}

struct PermissionChange {
    PermissionTarget target;
    std::string name;
    bool grant = false;  // true = about the right to give the permission to others, not about its value
    double value = 0;
    bool negated = false, skip = false;
};
Result<PermissionChange> read_permission_removal(const Json& payload);
Result<PermissionChange> read_permission_change(const Json& payload);

// These functions only build requests, and the caller must send them. The server's answer to
// `permission_list_request` has a row for each permission that is set for the target.
Request permission_list_request(const PermissionTarget& target);
Request build_add_permission_request(const PermissionChange& change);
Request build_delete_permission_request(const PermissionChange& change);

// Removes rows that repeat a permission or a member. Rows that mark the end of a permission group always
// stay, even if two of them are equal: an empty group has the same row as the group before it.
std::vector<PropertyMap> dedupe_permission_rows(std::vector<PropertyMap> rows);

// Returns the permissions, sorted by name: [{"name", "value", "negated", "skip", "granted"?, "isSet"?}].
// "granted" is the value of the right to give the permission to others. If only this right is set, "value" is
// 0. "isSet" is true if this right is set and the permission itself is set to 0.
Json build_permission_values(const std::vector<PropertyMap>& rows);

// Returns the members of a group: {"clientDatabaseId", "uniqueId"?, "nickname"?} for each row that names a
// person.
Json collect_group_members(const std::vector<PropertyMap>& rows);

}  // namespace kq
