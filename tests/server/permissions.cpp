/*
 * Keeps the permission values of a test server and answers the commands that list, set and delete
 * them. A table at the end leads each command to its function; those that work on one group,
 * person or channel find it through the command's name and check that it exists. A lookup combines
 * the values of several holders into the one that counts for a person in a channel. After a
 * change, the values of the real clients are computed again, and each is sent only what differs
 * from what it was last told. All this shares one `Permissions` object, filled on first use.
 */
#include "base/numbers.h"
#include "server/permission_values.h"
#include "server/rights.h"

// Handles commands that read and change the values of permissions.

namespace kq {
namespace {

const Refusal no_permission{2561, "invalid permission ID"};

std::string description_of(const std::string& name) {
    return "Made up: " + name;
}

// The ids are counted again here, which works because `permissions` and `make_up_permissions` also
// number the names in the order of the ranges. A closing row carries the last id of each section:
// the first section is empty and ends at 0, the next has the ids 1 to 3 and ends at 3.
Refusal permission_list(CommandCall& call) {
    std::vector<PropertyMap> rows;
    std::uint64_t id = 0;
    for (auto& range : permissions(call.server).ranges) {
        for (auto& name : range)
            rows.push_back(
                {{"permid", std::to_string(++id)}, {"permname", name}, {"permdesc", description_of(name)}});
        rows.push_back({{"group_id_end", std::to_string(id)}});
    }
    call.server.answer(call.client, "notifypermissionlist", rows);
    return ok;
}

// A command names a permission by its name or its id. Returns the name, or "" if the server does not know the
// permission.
std::string permission_name(TestServer& server, const PropertyMap& params) {
    auto& known = permissions(server);
    if (auto name = text_of(params, "permsid"); !name.empty())
        return permission_id(server, name) ? name : std::string();
    auto id = number_of(params, "permid");
    // The id 32773 is 32768 + 5, the grant of permission 5. The search looks for 5, finds
    // `b_virtualserver_select`, and puts the prefix in front of it.
    for (auto& [name, other] : known.ids)
        if (other == (id & ~grant_bit)) return (id & grant_bit ? std::string(grant_prefix) : "") + name;
    return {};
}

// Answers with the id of each requested permission, and its value for the client that asks.
Refusal find_permissions(CommandCall& call) {
    std::vector<PropertyMap> rows;
    for (auto& entry : call.entries) {
        auto name = permission_name(call.server, entry.params);
        if (name.empty()) return no_permission;
        rows.push_back({{"permsid", name},
                        {"permid", std::to_string(permission_id(call.server, name))},
                        {"permvalue", std::to_string(permission_of(call.server, call.client, name))}});
    }
    call.server.answer(call.client, call.entries[0].name, rows);
    return ok;
}

struct HolderKind {
    Holder::Kind kind;
    const char *id, *person;
};

// Commands that end with "addperm", "delperm" or "permlist" begin with one of these words.
const std::unordered_map<std::string_view, HolderKind> holder_kinds = {
    {"servergroup", {Holder::server_group, "sgid", nullptr}},
    {"channelgroup", {Holder::channel_group, "cgid", nullptr}},
    {"channel", {Holder::channel, "cid", nullptr}},
    {"client", {Holder::client, "cldbid", nullptr}},
    {"channelclient", {Holder::channel_client, "cid", "cldbid"}},
};

// Cuts the ending off the command's name and looks up the rest. `addperm` and `delperm` have seven
// letters, `permlist` has eight: `channelclientpermlist` has 21, which leaves the 13 of
// `channelclient`. `at` throws if the rest is not in the table.
Holder holder_in(const CommandCall& call) {
    std::string_view command = call.entries[0].name;
    auto& kind = holder_kinds.at(command.substr(
        0, command.size() - std::string_view("addperm").size() - (command.ends_with("permlist") ? 1 : 0)));
    return {kind.kind, number_of(call.params, kind.id),
            kind.person ? number_of(call.params, kind.person) : 0};
}

// Callers need this before they use `values[holder]`, which would otherwise create an entry for a
// holder that does not exist.
Refusal check(CommandCall& call, const Holder& holder) {
    auto& world = call.server.world;
    auto knows = [&](auto& groups, const char* key) {
        return std::ranges::any_of(groups, [&](auto& group) { return number_of(group, key) == holder.id; });
    };
    switch (holder.kind) {
        case Holder::server_group:
            return knows(world.server_groups, "sgid") ? ok : no_group;
        case Holder::channel_group:
            return knows(world.channel_groups, "cgid") ? ok : no_group;
        case Holder::client:
            return find_person(call.server, holder.id) ? ok : no_client;
        case Holder::channel:
            return world.channels.contains(holder.id) ? ok : no_channel;
        case Holder::channel_client:
            return !world.channels.contains(holder.id)        ? no_channel
                   : !find_person(call.server, holder.person) ? no_client
                                                              : ok;
    }
    // Each kind returns above. A new kind needs its own case, because reaching this line is
    // undefined behavior.
    std::unreachable();
}

Refusal list_values(CommandCall& call) {
    auto holder = holder_in(call);
    if (auto refusal = check(call, holder); refusal.id) return refusal;
    std::vector<PropertyMap> rows;
    for (auto& [name, own] : permissions(call.server).values[holder]) {
        PropertyMap row{{"permvalue", std::to_string(own.value)},
                        {"permnegated", own.negated ? "1" : "0"},
                        {"permskip", own.skip ? "1" : "0"}};
        if (call.params.contains("-permsid"))
            row["permsid"] = name;
        else
            row["permid"] = std::to_string(permission_id(call.server, name));
        rows.push_back(std::move(row));
    }
    if (rows.empty()) return no_result;
    call.server.answer(call.client, "notify" + call.entries[0].name, rows);
    return ok;
}

// To change a value, a client needs enough power for the permission, and for the group, person or channel to
// which the value belongs.
Refusal may_modify(CommandCall& call, const Holder& holder, std::string_view name) {
    // Clients that are not real skip all checks, so tests can use them to set up values.
    if (!call.server.is_real(call.client)) return ok;
    auto has = [&](std::string_view which) { return permission_of(call.server, call.client, which); };
    // This comes before the ignore right, which therefore does not help against a group that
    // demands more power. The demand is the group's own entry; without one, there is no demand.
    if (holder.kind == Holder::server_group || holder.kind == Holder::channel_group) {
        auto& values = permissions(call.server).values[holder];
        auto demanded = values.find("i_group_needed_modify_power");
        if (demanded != values.end() && has("i_group_modify_power") < demanded->second.value)
            return missing(call.server, "i_group_modify_power");
    }
    if (has("b_permission_modify_power_ignore")) return ok;
    // The same grant guards a permission and the grant itself. Without this line, the lookup below
    // would use a name with the prefix twice.
    if (name.starts_with(grant_prefix)) name.remove_prefix(grant_prefix.size());
    auto grant = has(std::string(grant_prefix) + std::string(name));
    // A grant of 0 refuses, whatever the modify power is. With a modify power of 50, a grant of 50
    // is enough to pass, but a grant of 60 is not.
    return grant && has("i_permission_modify_power") >= grant
               ? ok
               : missing(call.server, "i_permission_modify_power");
}

// The icon of a channel or client is a permission, and also a property. Updates the property and sends it to
// the clients.
void show_icon(TestServer& server, const Holder& holder, std::int64_t icon) {
    auto text = std::to_string(icon);
    if (holder.kind == Holder::client)
        for (auto client : visits(server, holder.id)) server.update(client, {{"client_icon_id", text}});
    // For groups, `change_values` leaves the icon to `show_listed_values`.
    if (holder.kind != Holder::channel) return;
    server.world.channels[holder.id].properties["channel_icon_id"] = text;
    server.tell_all("notifychanneledited cid=" + std::to_string(holder.id) +
                    " reasonid=10 channel_icon_id=" + text + server.signature(0));
}

// Works in two passes: the first finds and checks all permissions, the second changes them. So a
// refusal for the last entry leaves the earlier ones unchanged too.
Refusal change_values(CommandCall& call, bool set) {
    auto holder = holder_in(call);
    if (auto refusal = check(call, holder); refusal.id) return refusal;
    std::vector<std::string> names;
    for (auto& entry : call.entries) {
        names.push_back(permission_name(call.server, entry.params));
        if (names.back().empty()) return no_permission;
        if (auto refusal = may_modify(call, holder, names.back()); refusal.id) return refusal;
    }
    auto& values = permissions(call.server).values[holder];
    for (std::size_t i = 0; i < names.size(); ++i) {
        auto& params = call.entries[i].params;
        auto value = parse_integer<std::int64_t>(text_of(params, "permvalue")).value_or(0);
        // Setting 0 is not the same as deleting: an entry with 0 still replaces less specific
        // values in `effective_permission`, while a deleted one lets them count again.
        if (set)
            values[names[i]] = {value, text_of(params, "permnegated") == "1",
                                text_of(params, "permskip") == "1"};
        else
            values.erase(names[i]);
        if (names[i] == "i_icon_id") show_icon(call.server, holder, set ? value : 0);
    }
    show_listed_values(call.server, holder);
    tell_permissions(call.server);
    return ok;
}

// Lists all values that apply to a person in a channel. Each row names the group, person or channel to which
// the value belongs.
Refusal overview(CommandCall& call) {
    auto id = number_of(call.params, "cldbid"), channel = number_of(call.params, "cid");
    if (!find_person(call.server, id)) return no_client;
    if (id != database_id(call.server, call.client))
        if (auto refusal = may(call, "b_client_permissionoverview_view"); refusal.id) return refusal;
    std::vector<PropertyMap> rows;
    // `first` and `second` are the ids that the client sees, and they can differ from the
    // holder's: the row of a channel group names the channel and then the group, though the
    // holder's id is the group.
    auto add = [&](const Holder& holder, std::uint64_t first, std::uint64_t second) {
        auto& all = permissions(call.server).values;
        auto values = all.find(holder);
        if (values == all.end()) return;
        for (auto& [name, own] : values->second)
            rows.push_back({{"t", std::to_string(holder.kind)},
                            {"id1", std::to_string(first)},
                            {"id2", std::to_string(second)},
                            {"p", std::to_string(permission_id(call.server, name))},
                            {"v", std::to_string(own.value)},
                            {"n", own.negated ? "1" : "0"},
                            {"s", own.skip ? "1" : "0"}});
    };
    for (auto group : server_groups_of(call.server, id)) add({Holder::server_group, group}, group, 0);
    add({Holder::client, id}, id, 0);
    add({Holder::channel, channel}, channel, 0);
    auto group = channel_group_of(call.server, id, channel);
    add({Holder::channel_group, group}, channel, group);
    add({Holder::channel_client, channel, id}, channel, id);
    if (rows.empty()) return no_result;
    call.server.answer(call.client, "notifypermoverview", rows);
    return ok;
}

Refusal set_values(CommandCall& call) {
    return change_values(call, true);
}

Refusal remove_values(CommandCall& call) {
    return change_values(call, false);
}

}  // namespace

// The first call fills the state, and non-empty `ids` tell later calls that this is done. The
// usual values come first, so that those of the server's own groups can replace them.
Permissions& permissions(TestServer& server) {
    auto& state = server.of<Permissions>();
    if (!state.ids.empty()) return state;
    auto usual = usual_permissions();
    state.ranges = std::move(usual.ranges);
    state.values = std::move(usual.values);
    // The first id is 1, because 0 stands for an unknown permission.
    std::uint64_t id = 0;
    for (auto& range : state.ranges)
        for (auto& name : range) state.ids[name] = ++id;
    // Copies values that the groups already have as properties, for example `sortid` to
    // `i_group_sort_id`. A property of 0 leaves the usual value alone.
    auto take_over = [&](Holder::Kind kind, auto& groups, const char* key) {
        for (auto& group : groups)
            for (auto [name, property] : listed_values)
                if (auto value = number_of(group, property))
                    state.values[{kind, number_of(group, key)}][name] = {std::int64_t(value)};
    };
    take_over(Holder::server_group, server.world.server_groups, "sgid");
    take_over(Holder::channel_group, server.world.channel_groups, "cgid");
    return state;
}

// `count` is the total to reach, not the number to add: with 200 known permissions, 203 adds the
// ids 201 to 203, and 150 adds none. The names go to the end of the last section, which keeps the
// numbering of `permission_list` right. Ids must stay below `grant_bit`, 32768.
void make_up_permissions(TestServer& server, int count) {
    auto& known = permissions(server);
    auto& last = known.ranges.back();
    for (auto id = known.ids.size() + 1; id <= std::size_t(count); ++id)
        known.ids[last.emplace_back("i_made_up_" + std::to_string(id) + "_power")] = id;
}

std::uint64_t permission_id(TestServer& server, std::string_view name) {
    bool grant = name.starts_with(grant_prefix);
    if (grant) name.remove_prefix(grant_prefix.size());
    auto& ids = permissions(server).ids;
    auto found = ids.find(std::string(name));
    // For permission 5, the grant's id is 5 | 32768 = 32773. The grant of an unknown permission
    // gives 0 too.
    return found == ids.end() ? 0 : found->second | (grant ? grant_bit : 0);
}

std::optional<PermissionValue> effective_permission(TestServer& server, DatabaseId person, ChannelId channel,
                                                    std::string_view name) {
    auto& all = permissions(server).values;
    auto value_of = [&](const Holder& holder) -> const PermissionValue* {
        auto values = all.find(holder);
        if (values == all.end()) return nullptr;
        auto value = values->second.find(name);
        return value == values->second.end() ? nullptr : &value->second;
    };
    std::optional<PermissionValue> found;
    for (auto group : server_groups_of(server, person)) {
        auto* own = value_of({Holder::server_group, group});
        if (!own) continue;
        // The skip flag of any group sticks, even if another group's value wins. It is worked out
        // before `found` is overwritten, which would lose the flag so far.
        bool skip = own->skip || (found && found->skip);
        // A negated value beats one that is not. From 25, 75 and a negated 20, the result is 20;
        // without the negated one it is 75.
        bool wins = !found || (own->negated != found->negated ? own->negated
                               : own->negated                 ? own->value < found->value
                                                              : own->value > found->value);
        if (wins) found = *own;
        found->skip = skip;
    }
    // Replaces the skip flag along with the value, so a person's own entry without the flag lets
    // the channel's values count again.
    if (auto* own = value_of({Holder::client, person})) found = *own;
    if (!found || !found->skip) {
        if (auto* own = value_of({Holder::channel, channel})) found = *own;
        if (auto* own = value_of({Holder::channel_group, channel_group_of(server, person, channel)}))
            found = *own;
    }
    // Stands outside the condition above, so it counts even with the skip flag.
    if (auto* own = value_of({Holder::channel_client, channel, person})) found = *own;
    return found;
}

void tell_permissions(TestServer& server) {
    for (auto& [client, someone] : server.world.clients) tell_permissions(server, client);
}

void tell_permissions(TestServer& server, ClientId client) {
    if (!server.is_real(client)) return;
    auto& known = permissions(server);
    auto& someone = server.world.clients[client];
    auto person = database_id(server, client);
    auto& told = known.told[client];
    std::vector<PropertyMap> rows;
    for (auto& [name, id] : known.ids) {
        auto own = effective_permission(server, person, someone.channel, name);
        auto value = own ? own->value : 0;
        auto before = told.find(id);
        // A client that was told nothing is taken to have 0. A new 0 is therefore sent only after
        // another value, which is how a client learns that it lost a permission.
        if (value == (before == told.end() ? 0 : before->second)) continue;
        told[id] = value;
        rows.push_back({{"permid", std::to_string(id)}, {"permvalue", std::to_string(value)}});
    }
    if (rows.empty()) return;
    server.tell_rows(client, "notifyclientneededpermissions", rows);
    auto talk_power = std::to_string(permission_of(server, client, "i_client_talk_power"));
    if (talk_power != text_of(someone.properties, "client_talk_power"))
        server.update(client, {{"client_talk_power", talk_power}});
}

// Names for `set_values`, `remove_values` and `list_values` must consist of a word from
// `holder_kinds` and one of the three endings, as `holder_in` takes them apart.
const Actions permission_commands = {
    {"channeladdperm", set_values},          {"channelclientaddperm", set_values},
    {"channelclientdelperm", remove_values}, {"channelclientpermlist", list_values},
    {"channeldelperm", remove_values},       {"channelgroupaddperm", set_values},
    {"channelgroupdelperm", remove_values},  {"channelgrouppermlist", list_values},
    {"channelpermlist", list_values},        {"clientaddperm", set_values},
    {"clientdelperm", remove_values},        {"clientpermlist", list_values},
    {"permget", find_permissions},           {"permidgetbyname", find_permissions},
    {"permissionlist", permission_list},     {"permoverview", overview},
    {"servergroupaddperm", set_values},      {"servergroupdelperm", remove_values},
    {"servergrouppermlist", list_values},
};

}  // namespace kq
