/*
 * Decides whether a client may run a command, by comparing one of its permission values with the
 * value that is needed. The public checks differ only in where the needed value comes from: a
 * fixed 1 for a right, the other person's protection, or the value stored for a channel. They all
 * end in `compare`, which returns `ok` or the refusal built by `missing`. `may_ask` picks its
 * right from the table by the command's name.
 */
#include "server/rights.h"

#include "server/permission_values.h"

namespace kq {
namespace {

// Each of these commands needs exactly one right, whatever its parameters are.
const std::unordered_map<std::string_view, std::string_view> needed_rights = {
    {"banadd", "b_client_ban_create"},
    {"bandelall", "b_client_ban_delete"},
    {"banlist", "b_client_ban_list"},
    {"bantriggerlist", "b_client_ban_list"},
    {"channelclientpermlist", "b_virtualserver_channelclient_permission_list"},
    {"channelgroupadd", "b_virtualserver_channelgroup_create"},
    {"channelgroupcopy", "b_virtualserver_channelgroup_create"},
    {"channelgroupdel", "b_virtualserver_channelgroup_delete"},
    {"channelgrouppermlist", "b_virtualserver_channelgroup_permission_list"},
    {"channelmove", "b_channel_modify_parent"},
    {"channelpermlist", "b_virtualserver_channel_permission_list"},
    {"clientdbdelete", "b_client_delete_dbproperties"},
    {"clientdbfind", "b_virtualserver_client_dbsearch"},
    {"clientdbinfo", "b_virtualserver_client_dbinfo"},
    {"clientdblist", "b_virtualserver_client_dblist"},
    {"clientpermlist", "b_virtualserver_client_permission_list"},
    {"complainlist", "b_client_complain_list"},
    {"logquery", "b_virtualserver_log_view"},
    {"messageadd", "b_client_offline_textmessage_send"},
    {"querycreate", "b_client_create_modify_query_login"},
    {"querydelete", "b_client_create_modify_query_login"},
    {"servergroupadd", "b_virtualserver_servergroup_create"},
    {"servergroupclientlist", "b_virtualserver_servergroup_client_list"},
    {"servergroupcopy", "b_virtualserver_servergroup_create"},
    {"servergroupdel", "b_virtualserver_servergroup_delete"},
    {"servergrouppermlist", "b_virtualserver_servergroup_permission_list"},
    {"servertemppasswordadd", "b_virtualserver_temporary_passwords"},
    {"servertemppassworddel", "b_virtualserver_temporary_passwords"},
    {"servertemppasswordlist", "b_virtualserver_temporary_passwords"},
    {"tokenactionlist", "b_virtualserver_token_list"},
    {"tokenadd", "b_virtualserver_token_add"},
    {"tokendelete", "b_virtualserver_token_delete"},
    {"tokenedit", "b_virtualserver_token_add"},
    {"tokenlist", "b_virtualserver_token_list"},
    {"tokenuse", "b_virtualserver_token_use"},
};

// Returns the permission that protects against a power: "i_client_needed_ban_power" for "i_client_ban_power".
std::string needed_power(std::string_view power) {
    // The search starts at 2 to skip the underscore after the type letter. In "i_client_ban_power"
    // it finds the one at 8, so place is 9 and the name splits into "i_client_" and "ban_power".
    auto place = power.find('_', 2) + 1;
    return std::string(power.substr(0, place)) + "needed_" + std::string(power.substr(place));
}

// Clients that are not real pass without a lookup. An own value of -1 passes against whatever is
// needed, so it must be tested before the comparison, where it would lose to every positive
// number.
Refusal compare(const CommandCall& call, std::string_view power, std::int64_t needed) {
    if (!call.server.is_real(call.client)) return ok;
    auto own = permission_of(call.server, call.client, power);
    return own == -1 || own >= needed ? ok : missing(call.server, power);
}

}  // namespace

// The permission's id travels in the refusal beside the error number, and the extra text stays
// empty.
Refusal missing(TestServer& server, std::string_view permission) {
    return {2568, "insufficient client permissions", "", permission_id(server, permission)};
}

// An unknown client and a permission that is not set both give 0, so callers cannot tell them from
// a stored 0.
std::int64_t permission_of(TestServer& server, ClientId client, std::string_view name) {
    auto found = server.world.clients.find(client);
    if (found == server.world.clients.end()) return 0;
    auto own = effective_permission(server, database_id(server, client), found->second.channel, name);
    return own ? own->value : 0;
}

Refusal may(const CommandCall& call, std::string_view right) {
    return compare(call, right, 1);
}

Refusal may_against(const CommandCall& call, std::string_view power, ClientId whom) {
    // The client always needs a power of at least 1. So a client without the permission has no power over
    // anybody, not even over people without protection.
    return compare(call, power,
                   std::max<std::int64_t>(1, permission_of(call.server, whom, needed_power(power))));
}

// Without a needed value on the channel, everybody passes, even with a power of 0. Unlike in
// `may_against`, there is no minimum of 1. If the channel needs 50, a power of 49 is refused.
Refusal may_in(const CommandCall& call, std::string_view power, ChannelId where) {
    auto& all = permissions(call.server).values;
    auto values = all.find({Holder::channel, where});
    if (values == all.end()) return ok;
    auto needed = values->second.find(needed_power(power));
    return needed == values->second.end() ? ok : compare(call, power, needed->second.value);
}

// Commands that are not in the table pass here, so their own functions must check what depends on
// parameters. The call must have at least one entry.
Refusal may_ask(const CommandCall& call) {
    auto right = needed_rights.find(call.entries[0].name);
    return right == needed_rights.end() ? ok : may(call, right->second);
}

}  // namespace kq
