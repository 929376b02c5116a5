#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "protocol/command.h"
#include "session/requests.h"

namespace kq {

// Values of permissions as pages and servers write them. Nothing here keeps anything.

// The server keeps the grant of a permission as a permission of its own, with this before its name.
inline constexpr std::string_view grant_prefix = "i_needed_modify_power_";

Result<std::int64_t> require_positive_int(const Json& payload, std::string_view key);
// The digits that the text begins with; what follows them does not matter.
std::optional<std::int64_t> parse_wire_int(std::string_view text);
// The same for the first of these properties that the row holds; only that one counts.
std::optional<std::int64_t> first_int(const PropertyMap& row, std::initializer_list<const char*> keys);
const std::string* first_text(const PropertyMap& row, std::initializer_list<const char*> keys);

// Servers keep 32 bits of a value; what is beyond them wraps around.
std::int32_t wire_value(double value);

// Who or what a value belongs to.
struct PermissionTarget {
    enum Kind { server_group, channel_group, channel, client, client_channel } kind = server_group;
    std::int64_t id = 0;          // of the group, the channel or the person
    std::int64_t channel_id = 0;  // of a person in a channel
    bool is_group() const { return kind == server_group || kind == channel_group; }
};
Result<PermissionTarget> parse_permission_target(const Json& payload);  // {"kind", and ids}

struct PermissionChange {
    PermissionTarget target;
    std::string name;
    bool grant = false;  // of the permission, not its value
    double value = 0;
    bool negated = false, skip = false;
};
Result<PermissionChange> read_permission_removal(const Json& payload);
Result<PermissionChange> read_permission_change(const Json& payload);

// Requests without anybody who waits; the list answers with a row for each value.
Request permission_list_request(const PermissionTarget& target);
Request build_add_permission_request(const PermissionChange& change);
Request build_delete_permission_request(const PermissionChange& change);

// Rows that say the same of the same thing: the first one stays. The ends of ranges in the list of all
// permissions always stay, an empty range ends where the one before it does.
std::vector<PropertyMap> dedupe_permission_rows(std::vector<PropertyMap> rows);

// [{"name", "value", "negated", "skip", "granted"?, "isSet"?}], in the order of names. A grant may stand
// alone, with the value 0; "isSet" tells a 0 that somebody has set.
Json build_permission_values(const std::vector<PropertyMap>& rows);

// {"clientDatabaseId", "uniqueId"?, "nickname"?} for each row that names somebody.
Json collect_group_members(const std::vector<PropertyMap>& rows);

}  // namespace kq
