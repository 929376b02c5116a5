#pragma once

#include "server/test_server.h"

namespace kq {

// Checks whether a client may enter. `visitor` contains its "uid", "name", "ip" and "hwid". If a ban matches,
// the server refuses the client and records the attempt.
Refusal check_bans(TestServer& server, const PropertyMap& visitor);

// A temporary password that is still valid. The server hashes it like its normal password. Clients who use it
// can start in a certain channel.
struct TemporaryPassword {
    std::string hash;
    ChannelId channel = 0;
    std::string channel_password;  // hashed
};
std::vector<TemporaryPassword> temporary_passwords(TestServer& server);

}  // namespace kq
