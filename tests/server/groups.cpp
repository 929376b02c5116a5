#include "server/permission_values.h"
#include "server/rights.h"

// Lists and changes server groups and channel groups. Both kinds of groups have the same commands, but with
// different names.

namespace kq {
namespace {

struct GroupKind {
    std::vector<PropertyMap>& groups;
    Holder::Kind holder;
    std::string id;      // "sgid" or "cgid"
    std::string prefix;  // "s" or "c"
    std::string answer;
    std::string standard;  // name of the server's property that contains the default group's id
};

GroupKind group_kind(TestServer& server, bool of_server) {
    auto& world = server.world;
    return of_server ? GroupKind{world.server_groups,
                                 Holder::server_group,
                                 "sgid",
                                 "s",
                                 "notifyservergrouplist",
                                 "virtualserver_default_server_group"}
                     : GroupKind{world.channel_groups,
                                 Holder::channel_group,
                                 "cgid",
                                 "c",
                                 "notifychannelgrouplist",
                                 "virtualserver_default_channel_group"};
}

GroupKind group_kind(CommandCall& call) {
    return group_kind(call.server, call.entries[0].name.starts_with("server"));
}

PropertyMap* find_group(const GroupKind& kind, GroupId id) {
    auto found =
        std::ranges::find_if(kind.groups, [&](auto& group) { return number_of(group, kind.id) == id; });
    return found == kind.groups.end() ? nullptr : &*found;
}

void tell_groups(TestServer& server, const GroupKind& kind) {
    for (auto& [id, client] : server.world.clients) server.tell_rows(id, kind.answer, kind.groups);
}

// Checks whether the client may change the group. The client's permission `power` must be at least as high as
// the group's property `demanded`, and at least 1.
Refusal may_touch(CommandCall& call, const PropertyMap& group, std::string_view power, const char* demanded) {
    if (!call.server.is_real(call.client) ||
        permission_of(call.server, call.client, power) >=
            std::max<std::int64_t>(1, std::int64_t(number_of(group, demanded))))
        return ok;
    return missing(call.server, power);
}

Refusal list_groups(CommandCall& call) {
    auto kind = group_kind(call);
    call.server.answer(call.client, kind.answer, kind.groups);
    return ok;
}

GroupId add_group(const GroupKind& kind, PropertyMap row, const PropertyMap& params) {
    GroupId highest = 0;
    for (auto& group : kind.groups) highest = std::max(highest, number_of(group, kind.id));
    row[kind.id] = std::to_string(highest + 1);
    row["name"] = text_of(params, "name");
    if (params.contains("type")) row["type"] = text_of(params, "type");
    kind.groups.push_back(std::move(row));
    return highest + 1;
}

bool name_is_taken(const GroupKind& kind, const PropertyMap& params) {
    return std::ranges::any_of(kind.groups, [&](auto& group) {
        return text_of(group, "name") == text_of(params, "name") &&
               text_of(group, "type") == (params.contains("type") ? text_of(params, "type") : "1");
    });
}

const Refusal taken{1282, "database duplicate entry"};

Refusal group_add(CommandCall& call) {
    auto kind = group_kind(call);
    if (text_of(call.params, "name").empty()) return {1541, "invalid parameter size"};
    if (name_is_taken(kind, call.params)) return taken;
    auto id =
        add_group(kind, {{"type", "1"}, {"iconid", "0"}, {"sortid", "0"}, {"namemode", "0"}, {"savedb", "1"}},
                  call.params);
    call.server.answer(call.client, call.entries[0].name, {{{kind.id, std::to_string(id)}}});
    tell_groups(call.server, kind);
    return ok;
}

Refusal group_copy(CommandCall& call) {
    auto kind = group_kind(call);
    auto source = number_of(call.params, "s" + kind.prefix + "gid"),
         target = number_of(call.params, "t" + kind.prefix + "gid");
    auto* row = find_group(kind, source);
    if (!row || (target && !find_group(kind, target))) return no_group;
    if (!target) {
        if (name_is_taken(kind, call.params)) return taken;
        target = add_group(kind, PropertyMap(*row), call.params);
        call.server.answer(call.client, call.entries[0].name, {{{kind.id, std::to_string(target)}}});
    } else if (auto refusal = may_touch(call, *find_group(kind, target), "i_group_modify_power", "n_modifyp");
               refusal.id) {
        return refusal;
    }
    auto& values = permissions(call.server).values;
    values[{kind.holder, target}] = PermissionValues(values[{kind.holder, source}]);
    show_listed_values(call.server, {kind.holder, target});
    tell_groups(call.server, kind);
    tell_permissions(call.server);
    return ok;
}

Refusal group_rename(CommandCall& call) {
    auto kind = group_kind(call);
    auto* group = find_group(kind, number_of(call.params, kind.id));
    if (!group) return no_group;
    if (auto refusal = may_touch(call, *group, "i_group_modify_power", "n_modifyp"); refusal.id)
        return refusal;
    if (text_of(call.params, "name").empty()) return {1541, "invalid parameter size"};
    (*group)["name"] = text_of(call.params, "name");
    tell_groups(call.server, kind);
    return ok;
}

Refusal group_delete(CommandCall& call) {
    auto kind = group_kind(call);
    auto id = number_of(call.params, kind.id);
    auto* group = find_group(kind, id);
    if (!group) return no_group;
    if (auto refusal = may_touch(call, *group, "i_group_modify_power", "n_modifyp"); refusal.id)
        return refusal;
    if (id == number_of(call.server.world.server, kind.standard))
        return {2564, "access to default group is forbidden"};
    for (auto& [person, someone] : call.server.of<People>().known) {
        bool member = kind.holder == Holder::server_group && someone.groups.contains(id);
        if (member && !number_of(call.params, "force")) return {2563, "group is not empty"};
        if (member) set_membership(call.server, person, id, false, call.client);
        if (kind.holder == Holder::channel_group)
            for (auto [channel, his] : std::map(someone.channel_groups))
                if (his == id)
                    set_channel_group(call.server, person, channel,
                                      number_of(call.server.world.server, kind.standard), call.client);
    }
    std::erase_if(kind.groups, [&](auto& other) { return number_of(other, kind.id) == id; });
    permissions(call.server).values.erase({kind.holder, id});
    tell_groups(call.server, kind);
    return ok;
}

Refusal change_membership(CommandCall& call, bool member) {
    auto group = number_of(call.params, "sgid"), person = number_of(call.params, "cldbid");
    auto* row = find_group(group_kind(call), group);
    if (!row) return no_group;
    if (!find_person(call.server, person)) return no_client;
    auto refusal = member ? may_touch(call, *row, "i_group_member_add_power", "n_member_addp")
                          : may_touch(call, *row, "i_group_member_remove_power", "n_member_removep");
    if (refusal.id) return refusal;
    if (group == number_of(call.server.world.server, "virtualserver_default_server_group"))
        return {2564, "access to default group is forbidden"};
    if (call.server.of<People>().known[person].groups.contains(group) == member)
        return member ? Refusal{2562, "client is already member of group"} : no_result;
    set_membership(call.server, person, group, member, call.client);
    return ok;
}

Refusal change_channel_group(CommandCall& call) {
    auto group = number_of(call.params, "cgid"), person = number_of(call.params, "cldbid"),
         channel = number_of(call.params, "cid");
    auto* row = find_group(group_kind(call.server, false), group);
    if (!row) return no_group;
    if (!find_person(call.server, person)) return no_client;
    if (!call.server.world.channels.contains(channel)) return no_channel;
    if (auto refusal = may_touch(call, *row, "i_group_member_add_power", "n_member_addp"); refusal.id)
        return refusal;
    set_channel_group(call.server, person, channel, group, call.client);
    return ok;
}

}  // namespace

void show_listed_values(TestServer& server, const Holder& holder) {
    if (holder.kind != Holder::server_group && holder.kind != Holder::channel_group) return;
    auto kind = group_kind(server, holder.kind == Holder::server_group);
    auto* group = find_group(kind, holder.id);
    if (!group) return;
    auto before = *group;
    auto& values = permissions(server).values[holder];
    for (auto [name, property] : listed_values) {
        auto value = values.find(name);
        (*group)[property] = std::to_string(value == values.end() ? 0 : value->second.value);
    }
    if (*group != before) tell_groups(server, kind);
}

const Actions group_commands = {
    {"channelgroupadd", group_add},
    {"channelgroupcopy", group_copy},
    {"channelgroupdel", group_delete},
    {"channelgrouplist", list_groups},
    {"channelgrouprename", group_rename},
    {"servergroupadd", group_add},
    {"servergroupaddclient", [](CommandCall& call) { return change_membership(call, true); }},
    {"servergroupcopy", group_copy},
    {"servergroupdel", group_delete},
    {"servergroupdelclient", [](CommandCall& call) { return change_membership(call, false); }},
    {"servergrouplist", list_groups},
    {"servergrouprename", group_rename},
    {"setclientchannelgroup", change_channel_group},
};

}  // namespace kq
