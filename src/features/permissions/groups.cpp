#include "features/permissions/groups.h"

#include "base/text.h"
#include "features/permissions/name_order.h"
#include "features/permissions/values.h"
#include "session/properties.h"

namespace kq {
namespace {

// The name of a command, like "servergroupadd" or "channelgroupadd".
std::string command(GroupTarget target, const char* verb) {
    return std::string(target_name(target)) + "group" + verb;
}

// The name of a group's id in commands: "sgid" or "cgid". For a copy the source is "ssgid" or "scgid", and
// the target "tsgid" or "tcgid".
std::string id_key(GroupTarget target, const char* prefix = "") {
    return std::string(prefix) + (target == GroupTarget::server ? "sgid" : "cgid");
}

}  // namespace

const char* target_name(GroupTarget target) {
    return target == GroupTarget::server ? "server" : "channel";
}

Result<GroupTarget> parse_group_target(const Json& payload) {
    auto name = text_or_member(payload, "target");
    for (auto target : {GroupTarget::server, GroupTarget::channel})
        if (name == target_name(target)) return target;
    return fail("Ungültiges Gruppenziel: " + name);
}

Result<std::string> read_group_name(const Json& payload) {
    auto name = trimmed_text_at(payload, "name");
    if (name.empty()) return fail("Gruppenname fehlt");
    return name;
}

Result<std::int64_t> read_group_type(const Json& payload) {
    if (!member(payload, "type")) return 1;
    auto type = lenient_integer_at(payload, "type");
    if (!type || *type < 0 || *type > 2) return fail("Ungültiger Gruppentyp");
    return *type;
}

Json group_record_to_json(const GroupRecord& group) {
    return {{"id", group.id},
            {"name", group.name},
            {"type", group.type},
            {"iconId", group.icon_id},
            {"sortId", group.sort_id},
            {"savedb", group.savedb},
            {"nameMode", group.name_mode}};
}

std::optional<GroupRecord> group_record_from_row(const PropertyMap& row, GroupTarget target) {
    auto number = [&](const char* key, std::int64_t fallback) {
        return first_int(row, {key}).value_or(fallback);
    };
    GroupRecord group{.name = prop_text(row, "name"),
                      .id = number(id_key(target).c_str(), 0),
                      .type = number("type", 1),
                      .icon_id = std::uint32_t(number("iconid", 0)),
                      .sort_id = number("sortid", 0),
                      .name_mode = number("namemode", 0),
                      .savedb = prop_text(row, "savedb") == "1"};
    if (group.id < 1 || group.name.empty()) return {};
    return group;
}

Request group_list_request(GroupTarget target) {
    return {command(target, "list"), {}, {}, {}};
}

Request build_group_add_request(GroupTarget target, const std::string& name, std::int64_t type) {
    return {command(target, "add"), {{"name", name}, {"type", std::to_string(type)}}, {}, {}};
}

Request build_group_copy_request(GroupTarget target, std::int64_t source, const std::string& name,
                                 std::int64_t type) {
    return {command(target, "copy"),
            {{id_key(target, "s"), std::to_string(source)},
             {id_key(target, "t"), "0"},
             {"name", name},
             {"type", std::to_string(type)}},
            {},
            {}};
}

Request build_group_permissions_copy_request(GroupTarget target, std::int64_t source, std::int64_t onto) {
    return {command(target, "copy"),
            {{id_key(target, "s"), std::to_string(source)}, {id_key(target, "t"), std::to_string(onto)}},
            {},
            {}};
}

Request build_group_rename_request(GroupTarget target, std::int64_t id, const std::string& name) {
    return {command(target, "rename"), {{id_key(target), std::to_string(id)}, {"name", name}}, {}, {}};
}

Request build_group_delete_request(GroupTarget target, std::int64_t id) {
    return {command(target, "del"), {{id_key(target), std::to_string(id)}, {"force", "1"}}, {}, {}};
}

RecordList& session_groups(Session& session, GroupTarget target) {
    return target == GroupTarget::server ? session.server_groups : session.channel_groups;
}

std::vector<GroupRecord> sorted_groups(const RecordList& groups, GroupTarget target) {
    using Key = std::tuple<std::int64_t, NameKey, std::int64_t>;
    std::vector<std::pair<Key, GroupRecord>> found;
    for (auto& record : groups)
        if (auto group = group_record_from_row(record.properties, target)) {
            Key key{group->sort_id, name_key(group->name), group->id};
            found.emplace_back(std::move(key), std::move(*group));
        }
    std::ranges::sort(found, {}, &std::pair<Key, GroupRecord>::first);
    std::vector<GroupRecord> sorted;
    for (auto& [key, group] : found) sorted.push_back(std::move(group));
    return sorted;
}

}  // namespace kq
