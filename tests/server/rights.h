#pragma once

#include "server/commands.h"

namespace kq {

// What a client may do. Every function that runs a command checks it here, and returns the refusal unchanged:
// it names the missing permission. Made-up people may do everything, because tests act through them.
// The first new person who comes is the administrator of the server. All others are guests until somebody
// adds them to a group. Commands that need one right and nothing else stand in a table in rights.cpp.

// `right` is like "b_client_ban_create".
Refusal may(const CommandCall& call, std::string_view right);
// Compares the client's power, like "i_client_ban_power", with the "i_client_needed_ban_power" of `whom`.
Refusal may_against(const CommandCall& call, std::string_view power, ClientId whom);
// Compares the client's power, like "i_ft_file_upload_power", with the channel's
// "i_ft_needed_file_upload_power".
Refusal may_in(const CommandCall& call, std::string_view power, ChannelId where);

// The refusal for a client that lacks this permission.
Refusal missing(TestServer& server, std::string_view permission);

// A client's value of a permission in the channel where it is; 0 when it is not set.
std::int64_t permission_of(TestServer& server, ClientId client, std::string_view name);

// Checks the right that a command needs whatever its parameters are.
Refusal may_ask(const CommandCall& call);

}  // namespace kq
