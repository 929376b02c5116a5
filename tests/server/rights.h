#pragma once

#include "server/commands.h"

namespace kq {

// Checks what a client may do. Each function that runs a command calls these functions, and returns their
// refusal unchanged, since it names the missing permission. Simulated people may do everything, because tests
// use them to act. The first new person becomes the server's administrator. All others are guests until
// somebody adds them to a group. A table in rights.cpp lists the commands that need only one right.

// Checks whether the client has a right, like "b_client_ban_create".
Refusal may(const CommandCall& call, std::string_view right);
// Compares the client's power, like "i_client_ban_power", with the "i_client_needed_ban_power" of `whom`.
Refusal may_against(const CommandCall& call, std::string_view power, ClientId whom);
// Compares the client's power, like "i_ft_file_upload_power", with the channel's
// "i_ft_needed_file_upload_power".
Refusal may_in(const CommandCall& call, std::string_view power, ChannelId where);

// Returns the refusal for a client that lacks this permission. It contains the permission's id.
Refusal missing(TestServer& server, std::string_view permission);

// Returns a permission's value for a client in its current channel; 0 = not set.
std::int64_t permission_of(TestServer& server, ClientId client, std::string_view name);

// Checks the right that the command always needs, whatever its parameters are.
Refusal may_ask(const CommandCall& call);

}  // namespace kq
