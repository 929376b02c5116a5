/*
 * Handles the commands with which a client changes clients, channels, subscriptions or the server,
 * or sends messages. A handler looks up its target, checks values and rights, then changes the
 * world and notifies the clients concerned. A refusal whose id is not 0 ends the command. Most
 * handlers check everything before the first change, but moving and kicking go entry by entry, so
 * the entries before a refused one stay done. Messages to a channel or the server are also stored
 * in the list "conversations", from which delete_messages removes them.
 */
#include <charconv>

#include "base/text.h"
#include "protocol/identity.h"
#include "server/music.h"
#include "server/people.h"
#include "server/rights.h"

namespace kq {
namespace {

// Returns the parameters whose names begin with `prefix`. These are the properties that the command changes.
// The other parameters only tell which client or channel it is about.
Parameters changes_in(const PropertyMap& params, std::string_view prefix) {
    Parameters changes;
    for (auto& [key, value] : params)
        if (key.starts_with(prefix)) changes.emplace_back(key, value);
    return changes;
}

// Accepts only text that is a number to its last character. from_chars() stops at the first
// character it cannot use: for "12a" that is the "a", before the end, so the result is false.
// "-1.5" passes and "+5" does not. Empty text would also stop at its end, so it needs the extra
// check.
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
    // The channel and its password apply to all entries, and only the client id differs. If the
    // second of three clients is refused, the first has already moved.
    for (auto& entry : call.entries) {
        auto id = client_in(entry.params);
        if (!call.server.world.clients.contains(id)) return no_client;
        auto refusal = call.server.admit(channel, text_of(call.params, "cpw"));
        if (!refusal.id)
            refusal = id == call.client ? may_in(call, "i_channel_join_power", channel)
                                        : may_against(call, "i_client_move_power", id);
        if (refusal.id) return refusal;
        // The reason is 0 for a client that moves itself and 1 for one that is moved by another.
        call.server.move(id, channel, id == call.client ? 0 : 1, "", call.client);
    }
    return ok;
}

Refusal client_kick(CommandCall& call) {
    auto message = text_of(call.params, "reasonmsg");
    // Only a reasonid of 4 means the channel. Any other value removes the client from the server,
    // which needs a different power.
    bool from_server = number_of(call.params, "reasonid") != 4;
    for (auto& entry : call.entries) {
        auto id = client_in(entry.params);
        if (!call.server.world.clients.contains(id)) return no_client;
        auto power = from_server ? "i_client_kick_from_server_power" : "i_client_kick_from_channel_power";
        if (auto refusal = may_against(call, power, id); refusal.id) return refusal;
        // A client kicked from its channel goes to the default channel and stays connected. The 5
        // and the 4 are the reasons that go with the two cases.
        if (from_server)
            call.server.leave(id, 5, message, call.client);
        else
            call.server.move(id, call.server.world.default_channel, 4, message, call.client);
    }
    return ok;
}

Refusal client_disconnect(CommandCall& call) {
    call.server.leave(call.client, 8, text_of(call.params, "reasonmsg"));
    return ok;
}

Refusal client_poke(CommandCall& call) {
    auto id = client_in(call.params);
    if (!call.server.world.clients.contains(id)) return no_client;
    if (auto refusal = may_against(call, "i_client_poke_power", id); refusal.id) return refusal;
    // The signature is joined to the text without a space, here and in the other notifications, so
    // signature() must begin with one.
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
    // A new request to talk replaces the previous one. If it has no message, the old message must go, too.
    if (call.params.contains("client_talk_request") && !call.params.contains("client_talk_request_msg"))
        changes.emplace_back("client_talk_request_msg", "");
    call.server.update(call.client, std::move(changes));
    return ok;
}

Refusal client_edit(CommandCall& call) {
    auto id = client_in(call.params);
    if (!call.server.world.clients.contains(id)) return no_client;
    auto changes = changes_in(call.params, "client_");
    // Clients of type 4 are left to edit_bot(), so the rights below are not checked for them here.
    if (text_of(call.server.world.clients[id].properties, "client_type") == "4")
        return edit_bot(call, id, std::move(changes));
    // Checks all changes before update() applies the first. One missing right leaves the client as
    // it was.
    for (auto& [key, value] : changes) {
        // Apart from "client_is_talker", each property needs the right for descriptions, which
        // differs for the client itself and for others.
        auto right = key == "client_is_talker" ? "b_client_set_talker"
                     : id == call.client       ? "b_client_modify_own_description"
                                               : "b_client_modify_description";
        if (auto refusal = may(call, right); refusal.id) return refusal;
    }
    // Giving somebody the right to talk settles the request for it, so the request and its message
    // are cleared in the same update.
    if (text_of(call.params, "client_is_talker") == "1")
        changes.insert(changes.end(), {{"client_talk_request", "0"}, {"client_talk_request_msg", ""}});
    call.server.update(id, std::move(changes));
    return ok;
}

Refusal send_text_message(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto mode = number_of(params, "targetmode"), target = number_of(params, "target");
    auto text = text_of(params, "msg");
    // Taken once, so that the message sent to clients and the stored one have the same time.
    // delete_messages compares its period with the stored time.
    auto time = std::to_string(server.message_time());
    Parameters message{{"targetmode", std::to_string(mode)}, {"msg", text}, {"timestamp", time}};
    // Mode 1 is a private message, 2 goes to a channel and 3 to the whole server. The right for
    // mode 1 depends on the receiver and is checked here. The other two share the code further
    // down.
    if (mode == 1) {
        auto whom = client_in(params, "target");
        if (!server.world.clients.contains(whom)) return no_client;
        if (auto refusal = may_against(call, "i_client_private_textmessage_power", whom); refusal.id)
            return refusal;
        message.emplace_back("target", std::to_string(target));
    } else if (mode == 2) {
        // Without a target, a channel message goes to the sender's own channel.
        if (!target) target = server.world.clients[client].channel;
        if (!server.world.channels.contains(target)) return no_channel;
        message.emplace_back("cid", std::to_string(target));
    } else if (mode != 3) {
        return {1538, "invalid parameter"};
    }
    if (mode != 1) {
        auto right = mode == 2 ? "b_client_channel_textmessage_send" : "b_client_server_textmessage_send";
        if (auto refusal = may(call, right); refusal.id) return refusal;
        auto author = server.author(client);
        // Private messages never get here, so they are not stored. Messages to the server get the
        // cid "0", with which the history command asks for them.
        server.records.lists["conversations"].push_back({{"cid", mode == 3 ? "0" : std::to_string(target)},
                                                         {"msg", text},
                                                         {"timestamp", time},
                                                         {"sender_name", author["name"]},
                                                         {"sender_unique_id", author["uid"]}});
    }
    auto line = build_command_text("notifytextmessage", message) + server.signature(client);
    // The sender always gets its own message back, even if it wrote to a channel that it is not
    // in.
    for (auto& [id, someone] : server.world.clients)
        if (id == client || mode == 3 || (mode == 1 && id == target) ||
            (mode == 2 && someone.channel == target))
            server.tell(id, line);
    return ok;
}

// Deletes messages of a period, the newest ones first.
Refusal delete_messages(CommandCall& call) {
    // Whoever may not read a conversation may not delete from it either. For a channel with a
    // password, a client outside must send it here, too.
    if (auto refusal = may_read_conversation(call); refusal.id) return refusal;
    if (auto refusal = may(call, "b_channel_conversation_message_delete"); refusal.id) return refusal;
    auto& all = call.server.records.lists["conversations"];
    // Both ends belong to the period. An end of 0 leaves the period open, and a limit of 0 deletes
    // all that match.
    auto begin = number_of(call.params, "timestamp_begin"), end = number_of(call.params, "timestamp_end"),
         limit = number_of(call.params, "limit");
    std::size_t deleted = 0;
    // New messages are at the end, so going backwards deletes the newest first. Erasing an element
    // also does not shift those still to be visited. With the times 10, 20 and 30, a begin of 15
    // and a limit of 1, only 30 goes. The test comes before the decrement, so an empty list ends
    // the loop at once.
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
    // A separate loop checks all channels first, so that one unknown channel leaves every
    // subscription as it was.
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
    // Cleared after the loop, so that the list is empty at the end even if subscribe() adds to it.
    client.exceptions.clear();
    return ok;
}

// Tells the other person in a private chat that the client is typing, or has closed the chat.
Refusal tell_chat_state(CommandCall& call) {
    auto id = client_in(call.params);
    if (!call.server.world.clients.contains(id)) return no_client;
    // Two commands share this handler, so the name of the event comes from the command:
    // "clientchatclosed" becomes "notifyclientchatclosed". The text is put together by hand here,
    // so the unique id must be escaped.
    call.server.tell(id, "notify" + call.entries[0].name + " clid=" + std::to_string(call.client) +
                             " cluid=" + escape_value(call.server.author(call.client)["uid"]));
    return ok;
}

// A plugin sends a message to the same plugin of other users. Target 1 = all in the channel, 2 = all on the
// server.
Refusal plugin_command(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto channel = server.world.clients[client].channel;
    auto line = build_command_text("notifyplugincmd",
                                   {{"name", text_of(params, "name")}, {"data", text_of(params, "data")}}) +
                server.signature(client);
    // The sender does not get its own message. Any targetmode other than 2 stays within the
    // sender's channel.
    for (auto& [id, someone] : server.world.clients)
        if (id != client && (number_of(params, "targetmode") == 2 || someone.channel == channel))
            server.tell(id, line);
    return ok;
}

// Returns the channel's type as it is written in the names of permissions: "permanent", "semi_permanent" or
// "temporary".
const char* kind_of(const PropertyMap& channel) {
    // If both flags are set, "permanent" wins. The result completes a name such as
    // "b_channel_create_" or "b_channel_delete_".
    return number_of(channel, "channel_flag_permanent")        ? "permanent"
           : number_of(channel, "channel_flag_semi_permanent") ? "semi_permanent"
                                                               : "temporary";
}

Refusal channel_create(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto name = text_of(params, "channel_name");
    // trim() only serves to detect names made of blanks. The name is compared and stored as it was
    // sent.
    if (trim(name).empty()) return {1541, "invalid parameter size"};
    auto parent = number_of(params, "cpid");
    if (parent && !server.world.channels.contains(parent)) return no_channel;
    // Names must differ only among channels with the same parent. A parent of 0 is the top level.
    for (auto& [id, channel] : server.world.channels)
        if (number_of(channel.properties, "pid") == parent &&
            text_of(channel.properties, "channel_name") == name)
            return {771, "channel name is already in use"};
    if (auto refusal = may(call, std::string("b_channel_create_") + kind_of(params)); refusal.id)
        return refusal;
    auto wanted = changes_in(params, "channel_");
    auto id = server.world.add_channel(parent, {wanted.begin(), wanted.end()});
    auto& channel = server.world.channels[id];
    auto shown = channel.properties;
    // `shown` is a copy, so the channel keeps its password while the event to all clients goes out
    // without it. The event calls the parent "cpid", whereas the stored property is "pid".
    shown.erase("channel_password");
    shown["cpid"] = std::to_string(parent);
    server.tell_all(build_command_text("notifychannelcreated", {shown.begin(), shown.end()}) +
                    server.signature(client));
    // The creator gets the server's default admin group in the new channel.
    set_channel_group(server, database_id(server, client), id,
                      number_of(server.world.server, "virtualserver_default_channel_admin_group"), 0);
    // A channel without either flag is temporary and is deleted when its last client leaves. Its
    // creator moves in at once, so it does not start out empty. This comes after the event, so
    // clients know the channel before somebody enters it.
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
    if (auto refusal = may(call, "b_channel_modify_settings"); refusal.id) return refusal;
    // Two checks: the first is the general right to edit channels, the second compares the
    // client's power with what this channel needs.
    if (auto refusal = may_in(call, "i_channel_modify_power", id); refusal.id) return refusal;
    auto& properties = channel->second.properties;
    auto changes = changes_in(params, "channel_");
    if (params.contains("channel_name")) {
        auto name = text_of(params, "channel_name");
        if (trim(name).empty()) return {1541, "invalid parameter size"};
        // The channel itself is skipped, so that sending its present name again is no conflict.
        for (auto& [other, sibling] : server.world.channels)
            if (other != id && text_of(sibling.properties, "pid") == properties["pid"] &&
                text_of(sibling.properties, "channel_name") == name)
                return {771, "channel name is already in use"};
    }
    // "channel_order" contains the id of the channel above this one, not a position. 0 means that
    // there is none above. This is the last check, so a refusal leaves the channel unchanged.
    if (auto above = number_of(params, "channel_order"); above && !server.world.channels.contains(above))
        return no_channel;
    for (auto& [key, value] : changes)
        if (key == "channel_order")
            server.world.move_channel(id, number_of(properties, "pid"), number_of(params, key));
        else
            properties[key] = value;
    // Only now, after the loop has stored the password, may it be dropped from the list. Everybody
    // on the server gets what remains.
    std::erase_if(changes, [](auto& change) { return change.first == "channel_password"; });
    // changes_in() has kept only names with the prefix "channel_", so the id of the channel must
    // be added again.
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
    // A channel cannot go below its own descendants: if B is in A, moving A into B would cut both
    // off from the tree. A parent of 0 is always possible.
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
    // The right depends on the channel's type, for example "b_channel_delete_temporary".
    auto right = std::string("b_channel_delete_") + kind_of(world.channels[id].properties);
    if (auto refusal = may(call, right); refusal.id) return refusal;
    if (auto refusal = may_in(call, "i_channel_delete_power", id); refusal.id) return refusal;
    auto doomed = world.subtree(id);
    // The default channel must survive, because the clients of deleted channels go there. Deleting
    // a channel that contains it is refused as well.
    if (std::ranges::count(doomed, world.default_channel)) return {770, "default channel cannot be deleted"};
    // The ids are collected before anybody moves, because move() changes the clients that this
    // loop reads. Clients in subchannels count, too.
    std::vector<ClientId> inside;
    for (auto& [other, someone] : world.clients)
        if (std::ranges::count(doomed, someone.channel)) inside.push_back(other);
    // Without "force", a single client anywhere in the subtree prevents the deletion, and nothing
    // has changed yet.
    if (!inside.empty() && !number_of(params, "force")) return {772, "channel not empty"};
    for (auto other : inside) server.move(other, world.default_channel, 4, "channel deleted", client);
    // The server deletes a temporary channel when the last client leaves it. So if the line above has moved
    // the last client out of a temporary channel, the channel is already gone.
    if (!world.channels.contains(id)) return ok;
    world.remove_channel(id);
    server.tell_all("notifychanneldeleted cid=" + std::to_string(id) + server.signature(client));
    return ok;
}

// Finds the right by the part of its name after "modify_", which 7 characters skip.
// "b_virtualserver_modify_host" gives "virtualserver_host", so it covers every property that
// begins like this, such as "virtualserver_hostmessage". The returned views point to string
// literals and stay valid.
std::string_view right_to_set(std::string_view property) {
    for (std::string_view right : {"b_virtualserver_modify_name", "b_virtualserver_modify_welcomemessage",
                                   "b_virtualserver_modify_maxclients", "b_virtualserver_modify_password",
                                   "b_virtualserver_modify_host"})
        if (property.starts_with("virtualserver_" + std::string(right.substr(right.rfind("modify_") + 7))))
            return right;
    // Reached only if none of the rights above fits. "virtualserver_default_channel_admin_group",
    // for example, needs the right for default groups.
    return property.starts_with("virtualserver_default") ? "b_virtualserver_modify_default_groups"
                                                         : "b_virtualserver_modify_other_settings";
}

Refusal server_edit(CommandCall& call) {
    auto& world = call.server.world;
    // These properties exist, but clients cannot set them. The password flag follows from the
    // password.
    constexpr std::array fixed = {"virtualserver_unique_identifier", "virtualserver_version",
                                  "virtualserver_platform", "virtualserver_flag_password"};
    auto changes = changes_in(call.params, "virtualserver_");
    // This loop only checks and the next one applies, so one refused property leaves the server
    // unchanged.
    for (auto& [key, value] : changes) {
        if (auto refusal = may(call, right_to_set(key)); refusal.id) return refusal;
        // the client sends this password as plain text, and the code below hashes it
        if (key == "virtualserver_password") continue;
        // A property must already exist on the server, so a client cannot add new ones.
        if (!world.server.contains(key) || std::ranges::count(fixed, key)) return {1538, "invalid parameter"};
        // Properties listed in server_numbers are read as numbers elsewhere, so text such as "12a"
        // must not get in.
        if (server_numbers.contains(key) && !number_text(value)) return {1538, "invalid parameter"};
        if (key == "virtualserver_name" && trim(value).empty()) return {1541, "invalid parameter size"};
    }
    for (auto& [key, value] : changes) {
        if (key != "virtualserver_password") {
            world.server[key] = value;
            continue;
        }
        // Must come before the flag is read below, which has to reflect the new password. `key`
        // and `value` are references, so the entry in `changes` is replaced and the event after
        // the loop contains the flag.
        world.set_password(value);
        // Other clients must not learn the password. So the server sends them a flag in its place, which only
        // tells whether there is a password.
        key = "virtualserver_flag_password";
        value = world.server[key];
    }
    // The world keeps this level as a separate number, which must follow the property after each
    // edit.
    world.security_level = int(number_of(world.server, "virtualserver_needed_identity_security_level"));
    call.server.tell_all(build_command_text("notifyserveredited", changes) +
                         call.server.signature(call.client));
    return ok;
}

// Accepts a command without using its contents, so that the client gets no error.
Refusal nothing(CommandCall&) {
    return ok;
}

}  // namespace

// Maps the names of commands to their handlers. An action takes only the call, so the lambdas add
// whether to subscribe or unsubscribe. Both chat events use the same handler, which tells them
// apart by the command's name.
const Actions change_commands = {
    {"channelcreate", channel_create},
    {"channeldelete", channel_delete},
    {"channeledit", channel_edit},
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
    {"setconnectioninfo", nothing},
};

}  // namespace kq
