#include <charconv>

#include "base/text.h"
#include "protocol/identity.h"
#include "server/commands.h"

namespace kq {
namespace {

// The properties that a command sets, without those that say whose they are.
Parameters changes_in(const PropertyMap& params, std::string_view prefix) {
    Parameters changes;
    for (auto& [key, value] : params)
        if (key.starts_with(prefix)) changes.emplace_back(key, value);
    return changes;
}

bool number_text(std::string_view text) {
    double value = 0;
    return std::from_chars(text.data(), text.data() + text.size(), value).ptr == text.data() + text.size() &&
           !text.empty();
}

ClientId client_in(const PropertyMap& params, const char* key = "clid") {
    return ClientId(number_of(params, key));
}

Refusal client_move(CommandCall& call) {
    auto channel = number_of(call.params, "cid");
    for (auto& entry : call.entries) {
        auto id = client_in(entry.params);
        if (!call.server.world.clients.contains(id)) return no_client;
        auto refusal = call.server.admit(channel, text_of(call.params, "cpw"));
        if (refusal.id) return refusal;
        call.server.move(id, channel, id == call.client ? 0 : 1, "", call.client);
    }
    return ok;
}

Refusal client_kick(CommandCall& call) {
    auto message = text_of(call.params, "reasonmsg");
    bool from_server = number_of(call.params, "reasonid") != 4;
    for (auto& entry : call.entries) {
        auto id = client_in(entry.params);
        if (!call.server.world.clients.contains(id)) return no_client;
        if (from_server)
            call.server.leave(id, 5, message, call.client);
        else
            call.server.move(id, call.server.world.default_channel, 4, message, call.client);
    }
    return ok;
}

Refusal ban_client(CommandCall& call) {
    auto id = client_in(call.params);
    auto banned = call.server.world.clients.find(id);
    if (banned == call.server.world.clients.end()) return no_client;
    auto reason = text_of(call.params, "banreason"), time = text_of(call.params, "time");
    auto uid = text_of(banned->second.properties, "client_unique_identifier");
    call.server.command(call.client,
                        build_command_text("banadd", {{"uid", uid}, {"time", time}, {"banreason", reason}}));
    call.server.leave(id, 6, reason, call.client, number_of(call.params, "time"));
    return ok;
}

Refusal client_disconnect(CommandCall& call) {
    call.server.leave(call.client, 8, text_of(call.params, "reasonmsg"));
    return ok;
}

Refusal client_poke(CommandCall& call) {
    auto id = client_in(call.params);
    if (!call.server.world.clients.contains(id)) return no_client;
    call.server.tell(id, build_command_text("notifyclientpoke", {{"msg", text_of(call.params, "msg")}}) +
                             call.server.signature(call.client));
    return ok;
}

Refusal client_update(CommandCall& call) {
    auto changes = changes_in(call.params, "client_");
    for (auto& [key, value] : changes)
        if (key == "client_nickname")
            for (auto& [id, other] : call.server.world.clients)
                if (id != call.client && text_of(other.properties, key) == value)
                    return {513, "nickname is already in use"};
    call.server.update(call.client, std::move(changes));
    return ok;
}

Refusal client_edit(CommandCall& call) {
    auto id = client_in(call.params);
    if (!call.server.world.clients.contains(id)) return no_client;
    auto changes = changes_in(call.params, "client_");
    if (text_of(call.params, "client_is_talker") == "1") changes.emplace_back("client_talk_request", "0");
    call.server.update(id, std::move(changes));
    return ok;
}

Refusal send_text_message(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto mode = number_of(params, "targetmode"), target = number_of(params, "target");
    auto text = text_of(params, "msg");
    auto time = std::to_string(server.message_time());
    Parameters message{{"targetmode", std::to_string(mode)}, {"msg", text}, {"timestamp", time}};
    if (mode == 1) {
        if (!server.world.clients.contains(client_in(params, "target"))) return no_client;
        message.emplace_back("target", std::to_string(target));
    } else if (mode == 2) {
        if (!target) target = server.world.clients[client].channel;
        if (!server.world.channels.contains(target)) return no_channel;
        message.emplace_back("cid", std::to_string(target));
    } else if (mode != 3) {
        return {1538, "invalid parameter"};
    }
    if (mode != 1) {
        auto author = server.author(client);
        server.records.lists["conversations"].push_back({{"cid", mode == 3 ? "0" : std::to_string(target)},
                                                         {"msg", text},
                                                         {"timestamp", time},
                                                         {"sender_name", author["name"]},
                                                         {"sender_unique_id", author["uid"]}});
    }
    auto line = build_command_text("notifytextmessage", message) + server.signature(client);
    for (auto& [id, someone] : server.world.clients)
        if (id == client || mode == 3 || (mode == 1 && id == target) ||
            (mode == 2 && someone.channel == target))
            server.tell(id, line);
    return ok;
}

// The newest ones of a time.
Refusal delete_messages(CommandCall& call) {
    if (auto refusal = may_read_conversation(call); refusal.id) return refusal;
    auto& all = call.server.records.lists["conversations"];
    auto begin = number_of(call.params, "timestamp_begin"), end = number_of(call.params, "timestamp_end"),
         limit = number_of(call.params, "limit");
    std::size_t deleted = 0;
    for (auto i = all.size(); i-- > 0 && (!limit || deleted < limit);) {
        auto time = number_of(all[i], "timestamp");
        if (text_of(all[i], "cid") != text_of(call.params, "cid") || time < begin || (end && time > end))
            continue;
        all.erase(all.begin() + std::ptrdiff_t(i));
        ++deleted;
    }
    return deleted ? ok : no_result;
}

Refusal change_subscription(CommandCall& call, bool wanted) {
    for (auto& entry : call.entries)
        if (!call.server.world.channels.contains(number_of(entry.params, "cid"))) return no_channel;
    for (auto& entry : call.entries)
        call.server.subscribe(call.client, number_of(entry.params, "cid"), wanted);
    return ok;
}

Refusal change_all_subscriptions(CommandCall& call, bool wanted) {
    for (auto& [id, channel] : call.server.world.channels) call.server.subscribe(call.client, id, wanted);
    auto& client = call.server.world.clients[call.client];
    client.subscribes_to_all = wanted;
    client.exceptions.clear();
    return ok;
}

// "composing" and "closed" of a private chat.
Refusal tell_chat_state(CommandCall& call) {
    auto id = client_in(call.params);
    if (!call.server.world.clients.contains(id)) return no_client;
    call.server.tell(id, "notify" + call.entries[0].name + " clid=" + std::to_string(call.client) +
                             " cluid=" + escape_value(call.server.author(call.client)["uid"]));
    return ok;
}

// What plugins say to each other: 1 in the channel, 2 on the server.
Refusal plugin_command(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto channel = server.world.clients[client].channel;
    auto line = build_command_text("notifyplugincmd",
                                   {{"name", text_of(params, "name")}, {"data", text_of(params, "data")}}) +
                server.signature(client);
    for (auto& [id, someone] : server.world.clients)
        if (id != client && (number_of(params, "targetmode") == 2 || someone.channel == channel))
            server.tell(id, line);
    return ok;
}

Refusal channel_create(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto name = text_of(params, "channel_name");
    if (trim(name).empty()) return {1541, "invalid parameter size"};
    auto parent = number_of(params, "cpid");
    if (parent && !server.world.channels.contains(parent)) return no_channel;
    for (auto& [id, channel] : server.world.channels)
        if (number_of(channel.properties, "pid") == parent &&
            text_of(channel.properties, "channel_name") == name)
            return {771, "channel name is already in use"};
    auto wanted = changes_in(params, "channel_");
    auto id = server.world.add_channel(parent, {wanted.begin(), wanted.end()});
    auto& channel = server.world.channels[id];
    auto shown = channel.properties;
    shown.erase("channel_password");
    shown["cpid"] = std::to_string(parent);
    server.tell_all(build_command_text("notifychannelcreated", {shown.begin(), shown.end()}) +
                    server.signature(client));
    if (!number_of(shown, "channel_flag_permanent") && !number_of(shown, "channel_flag_semi_permanent")) {
        channel.gone_when_empty = true;
        server.move(client, id, 0, "", client);
    }
    return ok;
}

Refusal channel_edit(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto id = number_of(params, "cid");
    auto channel = server.world.channels.find(id);
    if (channel == server.world.channels.end()) return no_channel;
    auto& properties = channel->second.properties;
    auto changes = changes_in(params, "channel_");
    if (params.contains("channel_name")) {
        auto name = text_of(params, "channel_name");
        if (trim(name).empty()) return {1541, "invalid parameter size"};
        for (auto& [other, sibling] : server.world.channels)
            if (other != id && text_of(sibling.properties, "pid") == properties["pid"] &&
                text_of(sibling.properties, "channel_name") == name)
                return {771, "channel name is already in use"};
    }
    if (auto above = number_of(params, "channel_order"); above && !server.world.channels.contains(above))
        return no_channel;
    for (auto& [key, value] : changes)
        if (key == "channel_order")
            server.world.move_channel(id, number_of(properties, "pid"), number_of(params, key));
        else
            properties[key] = value;
    std::erase_if(changes, [](auto& change) { return change.first == "channel_password"; });
    changes.insert(changes.begin(), {{"cid", std::to_string(id)}, {"reasonid", "10"}});
    server.tell_all(build_command_text("notifychanneledited", changes) + server.signature(client));
    return ok;
}

Refusal channel_move(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto id = number_of(params, "cid"), parent = number_of(params, "cpid"),
         order = number_of(params, "order");
    if (!server.world.channels.contains(id) || (parent && !server.world.channels.contains(parent)))
        return no_channel;
    if (std::ranges::count(server.world.subtree(id), parent)) return {1538, "invalid parameter"};
    server.world.move_channel(id, parent, order);
    server.tell_all("notifychannelmoved cid=" + std::to_string(id) + " cpid=" + std::to_string(parent) +
                    " order=" + std::to_string(order) + server.signature(client));
    return ok;
}

Refusal channel_delete(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto& world = server.world;
    auto id = number_of(params, "cid");
    if (!world.channels.contains(id)) return no_channel;
    auto doomed = world.subtree(id);
    if (std::ranges::count(doomed, world.default_channel)) return {770, "default channel cannot be deleted"};
    std::vector<ClientId> inside;
    for (auto& [other, someone] : world.clients)
        if (std::ranges::count(doomed, someone.channel)) inside.push_back(other);
    if (!inside.empty() && !number_of(params, "force")) return {772, "channel not empty"};
    for (auto other : inside) server.move(other, world.default_channel, 4, "channel deleted", client);
    if (!world.channels.contains(id)) return ok;  // it went with the last one in it
    world.remove_channel(id);
    server.tell_all("notifychanneldeleted cid=" + std::to_string(id) + server.signature(client));
    return ok;
}

Refusal server_edit(CommandCall& call) {
    auto& world = call.server.world;
    constexpr std::array fixed = {"virtualserver_unique_identifier", "virtualserver_version",
                                  "virtualserver_platform", "virtualserver_flag_password"};
    auto changes = changes_in(call.params, "virtualserver_");
    for (auto& [key, value] : changes) {
        if (key == "virtualserver_password") continue;  // as the user has typed it
        if (!world.server.contains(key) || std::ranges::count(fixed, key)) return {1538, "invalid parameter"};
        if (server_numbers.contains(key) && !number_text(value)) return {1538, "invalid parameter"};
        if (key == "virtualserver_name" && trim(value).empty()) return {1541, "invalid parameter size"};
    }
    for (auto& [key, value] : changes) {
        if (key != "virtualserver_password") {
            world.server[key] = value;
            continue;
        }
        world.set_password(value);
        key = "virtualserver_flag_password";  // what the others may know
        value = world.server[key];
    }
    world.security_level = int(number_of(world.server, "virtualserver_needed_identity_security_level"));
    call.server.tell_all(build_command_text("notifyserveredited", changes) +
                         call.server.signature(call.client));
    return ok;
}

// Server groups and channel groups know the same commands; only the names differ.
struct GroupKind {
    std::vector<PropertyMap>& groups;
    std::string id;      // "sgid" or "cgid"
    std::string prefix;  // "s" or "c"
    std::string answer;
};

GroupKind group_kind(CommandCall& call) {
    bool of_server = call.entries[0].name.starts_with("server");
    auto& world = call.server.world;
    return of_server ? GroupKind{world.server_groups, "sgid", "s", "notifyservergrouplist"}
                     : GroupKind{world.channel_groups, "cgid", "c", "notifychannelgrouplist"};
}

PropertyMap* find_group(const GroupKind& kind, const std::string& id) {
    auto found =
        std::ranges::find_if(kind.groups, [&](auto& group) { return text_of(group, kind.id) == id; });
    return found == kind.groups.end() ? nullptr : &*found;
}

Refusal finish_group_change(CommandCall& call, const GroupKind& kind) {
    for (auto& [id, client] : call.server.world.clients) call.server.tell_rows(id, kind.answer, kind.groups);
    return ok;
}

std::string new_group_id(const GroupKind& kind) {
    std::uint64_t highest = 0;
    for (auto& group : kind.groups) highest = std::max(highest, number_of(group, kind.id));
    return std::to_string(highest + 1);
}

Refusal group_add(CommandCall& call) {
    auto kind = group_kind(call);
    auto id = new_group_id(kind);
    kind.groups.push_back({{kind.id, id},
                           {"name", text_of(call.params, "name")},
                           {"type", text_of(call.params, "type")},
                           {"iconid", "0"},
                           {"sortid", "0"},
                           {"namemode", "0"},
                           {"savedb", "1"}});
    call.server.answer(call.client, call.entries[0].name, {{{kind.id, id}}});
    return finish_group_change(call, kind);
}

Refusal group_copy(CommandCall& call) {
    auto kind = group_kind(call);
    auto* source = find_group(kind, text_of(call.params, "s" + kind.prefix + "gid"));
    if (!source) return no_group;
    auto target = text_of(call.params, "t" + kind.prefix + "gid");
    if (target == "0" || target.empty()) {
        auto copy = *source;
        target = copy[kind.id] = new_group_id(kind);
        copy["name"] = text_of(call.params, "name");
        copy["type"] = text_of(call.params, "type");
        kind.groups.push_back(copy);
        call.server.answer(call.client, call.entries[0].name, {{{kind.id, target}}});
    }
    return finish_group_change(call, kind);
}

Refusal group_rename(CommandCall& call) {
    auto kind = group_kind(call);
    auto* group = find_group(kind, text_of(call.params, kind.id));
    if (!group) return no_group;
    (*group)["name"] = text_of(call.params, "name");
    return finish_group_change(call, kind);
}

Refusal group_delete(CommandCall& call) {
    auto kind = group_kind(call);
    auto id = text_of(call.params, kind.id);
    if (!std::erase_if(kind.groups, [&](auto& group) { return text_of(group, kind.id) == id; }))
        return no_group;
    return finish_group_change(call, kind);
}

// Somebody who is online, by his database id.
ClientId online(CommandCall& call) {
    for (auto& [id, client] : call.server.world.clients)
        if (text_of(client.properties, "client_database_id") == text_of(call.params, "cldbid")) return id;
    return 0;
}

Refusal change_membership(CommandCall& call, bool member) {
    auto group = text_of(call.params, "sgid");
    if (!find_group(group_kind(call), group)) return no_group;
    auto id = online(call);
    if (!id) return no_client;
    auto& groups = call.server.world.clients[id].properties["client_servergroups"];
    std::string changed;
    for (auto other : split(groups, ','))
        if (!other.empty() && other != group) changed += std::string(other) + ",";
    if (member) changed += group + ",";
    if (!changed.empty()) changed.pop_back();
    groups = changed;
    call.server.tell_viewers(
        id, (member ? "notifyservergroupclientadded clid=" : "notifyservergroupclientdeleted clid=") +
                std::to_string(id) + " sgid=" + group + call.server.signature(call.client));
    return ok;
}

Refusal set_client_channel_group(CommandCall& call) {
    auto group = text_of(call.params, "cgid");
    auto id = online(call);
    if (!id) return no_client;
    call.server.world.clients[id].properties["client_channel_group_id"] = group;
    call.server.tell_viewers(id, "notifyclientchannelgroupchanged clid=" + std::to_string(id) +
                                     " cgid=" + group + " cid=" + text_of(call.params, "cid") +
                                     call.server.signature(call.client));
    return ok;
}

// A privilege key puts its user into a group, once.
Refusal token_use(CommandCall& call) {
    auto& keys = call.server.records.lists["privilege keys"];
    auto key = std::ranges::find_if(
        keys, [&](auto& other) { return text_of(other, "token") == text_of(call.params, "token"); });
    if (key == keys.end()) return {1540, "token unknown"};
    auto group = text_of(*key, "tokenid1");
    keys.erase(key);
    return call.server.command(call.client, "servergroupaddclient sgid=" + group +
                                                " cldbid=" + call.server.author(call.client)["cldbid"]);
}

Refusal nothing(CommandCall&) {
    return ok;
}

}  // namespace

const Actions change_commands = {
    {"banclient", ban_client},
    {"channelcreate", channel_create},
    {"channeldelete", channel_delete},
    {"channeledit", channel_edit},
    {"channelgroupadd", group_add},
    {"channelgroupcopy", group_copy},
    {"channelgroupdel", group_delete},
    {"channelgrouprename", group_rename},
    {"channelmove", channel_move},
    {"channelsubscribe", [](CommandCall& call) { return change_subscription(call, true); }},
    {"channelsubscribeall", [](CommandCall& call) { return change_all_subscriptions(call, true); }},
    {"channelunsubscribe", [](CommandCall& call) { return change_subscription(call, false); }},
    {"channelunsubscribeall", [](CommandCall& call) { return change_all_subscriptions(call, false); }},
    {"clientchatclosed", tell_chat_state},
    {"clientchatcomposing", tell_chat_state},
    {"clientdisconnect", client_disconnect},
    {"clientedit", client_edit},
    {"clientkick", client_kick},
    {"clientmove", client_move},
    {"clientpoke", client_poke},
    {"clientupdate", client_update},
    {"conversationmessagedelete", delete_messages},
    {"plugincmd", plugin_command},
    {"sendtextmessage", send_text_message},
    {"serveredit", server_edit},
    {"servergroupadd", group_add},
    {"servergroupaddclient", [](CommandCall& call) { return change_membership(call, true); }},
    {"servergroupcopy", group_copy},
    {"servergroupdel", group_delete},
    {"servergroupdelclient", [](CommandCall& call) { return change_membership(call, false); }},
    {"servergrouprename", group_rename},
    {"setclientchannelgroup", set_client_channel_group},
    {"setconnectioninfo", nothing},
    {"tokenuse", token_use},
};

}  // namespace kq
