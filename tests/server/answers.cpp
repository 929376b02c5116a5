/*
 * Answers the commands with which a client asks for data about channels, clients, connections, the
 * server or old messages. The table at the end maps each command name to a handler. A handler
 * finds its target in call.server.world, returns a refusal if the target does not exist or a right
 * is missing, and otherwise sends one or more rows with answer() and returns ok. Fields are hidden
 * or added in a copy, so that the world keeps its own values. The check for reading a conversation
 * is outside the anonymous namespace, because the command that deletes messages needs it, too.
 */
#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "server/people.h"
#include "server/rights.h"

namespace kq {
namespace {

Refusal channel_list(CommandCall& call) {
    std::vector<PropertyMap> rows;
    for (auto& [id, channel] : call.server.world.channels) {
        rows.push_back(channel.properties);
        rows.back().erase("channel_password");
        // This command checks no rights, so it leaves out the descriptions for everybody.
        // channel_info and channel_description give them out after a check.
        rows.back().erase("channel_description");
    }
    call.server.answer(call.client, "channellist", rows);
    return ok;
}

Refusal channel_info(CommandCall& call) {
    auto channel = call.server.world.channels.find(number_of(call.params, "cid"));
    if (channel == call.server.world.channels.end()) return no_channel;
    auto row = channel->second.properties;
    row.erase("channel_password");
    // A missing power only removes the description here, and the client still gets the other
    // properties. channel_description refuses the whole command in the same case.
    if (may_in(call, "i_channel_description_view_power", channel->first).id) row.erase("channel_description");
    call.server.answer(call.client, "notifychannelinfo", {row});
    return ok;
}

Refusal channel_description(CommandCall& call) {
    auto channel = call.server.world.channels.find(number_of(call.params, "cid"));
    if (channel == call.server.world.channels.end()) return no_channel;
    if (auto refusal = may_in(call, "i_channel_description_view_power", channel->first); refusal.id)
        return refusal;
    call.server.answer(
        call.client, "notifychanneldescription",
        {{{"cid", text_of(call.params, "cid")},
          {"channel_description", text_of(channel->second.properties, "channel_description")}}});
    return ok;
}

Refusal client_list(CommandCall& call) {
    std::vector<PropertyMap> rows;
    for (auto& [id, other] : call.server.world.clients) rows.push_back(other.introduction());
    call.server.answer(call.client, "clientlist", rows);
    return ok;
}

Refusal client_info(CommandCall& call) {
    auto client = call.server.world.clients.find(ClientId(number_of(call.params, "clid")));
    if (client == call.server.world.clients.end()) return no_client;
    auto row = client->second.properties;
    auto* person = find_person(call.server, database_id(call.server, client->first));
    // The address comes from the stored person, not from the connected client. If there is no such
    // person or the right is missing, the row stays as the client's properties have it.
    if (person && !may(call, "b_client_remoteaddress_view").id)
        row["connection_client_ip"] = text_of(person->properties, "client_lastip");
    call.server.answer(call.client, "notifyclientinfo", {row});
    return ok;
}

// Returns the statistics of a connection. The events "notifyconnectioninfo" and "notifyserverconnectioninfo"
// both contain them, with the same names.
PropertyMap statistics_row(const WireStatistics& wire) {
    auto number = [](auto value) { return std::to_string(value); };
    PropertyMap row{
        {"connection_ping", fmt::format("{:.4f}", double(wire.ping.count()) / 1000)},
        {"connection_ping_deviation", fmt::format("{:.4f}", double(wire.ping_deviation.count()) / 1000)},
        {"connection_packetloss_total", fmt::format("{:.4f}", wire.loss)},
        {"connection_client2server_packetloss_total", fmt::format("{:.4f}", wire.loss)},
        {"connection_server2client_packetloss_total", "0.0000"}};
    for (std::string kind : {"speech", "keepalive", "control", "total"}) {
        // The wire has one set of counters and does not split them by kind. So 10 sent packets
        // appear as 10 under both "control" and "total", and as 0 under "speech" and "keepalive".
        bool counted = kind == "total" || kind == "control";
        row["connection_packets_sent_" + kind] = number(counted ? wire.packets_sent : 0);
        row["connection_packets_received_" + kind] = number(counted ? wire.packets_received : 0);
        row["connection_bytes_sent_" + kind] = number(counted ? wire.bytes_sent : 0);
        row["connection_bytes_received_" + kind] = number(counted ? wire.bytes_received : 0);
    }
    return row;
}

Refusal connection_info(CommandCall& call) {
    auto id = ClientId(number_of(call.params, "clid"));
    if (!call.server.world.clients.contains(id)) return no_client;
    auto row = statistics_row(call.server.statistics(id));
    row["clid"] = std::to_string(id);
    row["connection_connected_time"] = std::to_string(call.server.connected_time(id).count());
    row["connection_idle_time"] = "0";
    row["connection_client_ip"] = "127.0.0.1";
    call.server.answer(call.client, "notifyconnectioninfo", {row});
    return ok;
}

Refusal server_connection_info(CommandCall& call) {
    auto row = statistics_row(call.server.statistics(call.client));
    // The factor belongs to the unit of uptime(). connection_info sends the count of
    // connected_time() without one, so a change to either duration type must also change the
    // number sent here or there.
    row["connection_connected_time"] = std::to_string(call.server.uptime().count() * 1000);
    call.server.answer(call.client, "notifyserverconnectioninfo", {row});
    return ok;
}

Refusal server_variables(CommandCall& call) {
    call.server.answer(call.client, "notifyserverupdated", {call.server.server_row()});
    return ok;
}

Refusal who_am_i(CommandCall& call) {
    // The [] operator would add an empty client for an unknown id. This relies on the caller being
    // in the list.
    auto& client = call.server.world.clients[call.client];
    auto row = client.properties;
    row["client_id"] = std::to_string(call.client);
    row["client_channel_id"] = std::to_string(client.channel);
    call.server.answer(call.client, "whoami", {row});
    return ok;
}

Refusal conversation_history(CommandCall& call) {
    if (auto refusal = may_read_conversation(call); refusal.id) return refusal;
    auto& all = call.server.records.lists["conversations"];
    std::vector<PropertyMap> rows;
    // send_text_message stores messages to the whole server with the cid "0", so a request with
    // cid=0 finds those.
    std::ranges::copy_if(all, std::back_inserter(rows),
                         [&](auto& row) { return text_of(row, "cid") == text_of(call.params, "cid"); });
    // New messages are appended, so erasing from the front keeps the newest: with 5 rows and a
    // count of 2, the first 3 go. A count of 0 sets no limit. The comparison with the size also
    // keeps the iterator inside the list.
    if (auto count = number_of(call.params, "message_count"); count && rows.size() > count)
        rows.erase(rows.begin(), rows.end() - std::ptrdiff_t(count));
    if (rows.empty()) return no_result;
    call.server.answer(call.client, "notifyconversationhistory", rows);
    return ok;
}

}  // namespace

// Checks whether a client may read a channel's conversation. Clients in other channels need the channel's
// password for this.
Refusal may_read_conversation(const CommandCall& call) {
    auto id = number_of(call.params, "cid");
    // 0 stands for the conversation of the whole server, which has no channel and no password.
    if (!id) return ok;
    auto channel = call.server.world.channels.find(id);
    if (channel == call.server.world.channels.end()) return no_channel;
    auto& properties = channel->second.properties;
    // A client inside the channel passes without a password. For others the text in "cpw" must
    // equal the stored one exactly, so both must have the same form.
    if (call.server.world.clients[call.client].channel != id &&
        text_of(properties, "channel_flag_password") == "1" &&
        text_of(properties, "channel_password") != text_of(call.params, "cpw"))
        return {781, "invalid channel password"};
    return ok;
}

const Actions answers = {
    {"channelgetdescription", channel_description},
    {"channelinfo", channel_info},
    {"channellist", channel_list},
    {"clientinfo", client_info},
    {"clientlist", client_list},
    {"conversationhistory", conversation_history},
    {"getconnectioninfo", connection_info},
    {"servergetvariables", server_variables},
    {"serverrequestconnectioninfo", server_connection_info},
    {"whoami", who_am_i},
};

}  // namespace kq
