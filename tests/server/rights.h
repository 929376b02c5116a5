#pragma once

#include "server/commands.h"

namespace kq {

// What somebody may do. Whoever carries out a command asks here, and answers with the refusal as it is: it
// names the permission that is missing. Made-up people may do everything, they act for whoever directs a
// test.
//
// The first stranger who comes is the administrator of the server; all others are guests until somebody gives
// them a group. Commands that need a right and nothing else stand in a table in rights.cpp.

// "b_client_ban_create"
Refusal may(const CommandCall& call, std::string_view right);
// "i_client_ban_power" against the "i_client_needed_ban_power" of somebody
Refusal may_against(const CommandCall& call, std::string_view power, ClientId whom);
// "i_ft_file_upload_power" against the "i_ft_needed_file_upload_power" of a channel
Refusal may_in(const CommandCall& call, std::string_view power, ChannelId where);

// The refusal for whoever lacks a permission.
Refusal missing(TestServer& server, std::string_view permission);

// What a client has of a permission where he is; 0 when it is not set.
std::int64_t permission_of(TestServer& server, ClientId client, std::string_view name);

// What the command needs before anybody looks at what it asks for.
Refusal may_ask(const CommandCall& call);

}  // namespace kq
