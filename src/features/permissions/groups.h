#pragma once

#include "session/requests.h"
#include "session/session.h"

namespace kq {

// Whether a request is about server groups or channel groups. Both have the same requests.
enum class GroupTarget { server, channel };
Result<GroupTarget> parse_group_target(const Json& payload);  // `payload` is "server" or {"target": "server"}
const char* target_name(GroupTarget target);                  // "server" or "channel"

Result<std::string> read_group_name(const Json& payload);
// Reads the type of a group: 0 = template, 1 = regular group, 2 = group for server queries.
Result<std::int64_t> read_group_type(const Json& payload);

struct GroupRecord {
    std::string name;
    std::int64_t id = 0;
    std::int64_t type = 1;
    std::int64_t icon_id = 0;  // unsigned, 32 bits
    std::int64_t sort_id = 0;
    std::int64_t name_mode = 0;
    bool savedb = false;
};
Json group_record_to_json(const GroupRecord& group);
// Reads a group from a row of the server's list. Returns nothing if the row has no valid id or name, or if
// the group is not of the kind `target` (server group or channel group).
std::optional<GroupRecord> group_record_from_row(const PropertyMap& row, GroupTarget target);

Request group_list_request(GroupTarget target);
Request build_group_add_request(GroupTarget target, const std::string& name, std::int64_t type);
Request build_group_copy_request(GroupTarget target, std::int64_t source, const std::string& name,
                                 std::int64_t type);
Request build_group_permissions_copy_request(GroupTarget target, std::int64_t source, std::int64_t onto);
Request build_group_rename_request(GroupTarget target, std::int64_t id, const std::string& name);
// This request deletes the group even if it still has members.
Request build_group_delete_request(GroupTarget target, std::int64_t id);

RecordList& session_groups(Session& session, GroupTarget target);
// Returns each group once, in the order in which the editor shows them.
std::vector<GroupRecord> sorted_groups(const RecordList& groups, GroupTarget target);

}  // namespace kq
