#pragma once

#include "server/test_server.h"

namespace kq {

// Checks a client that wants to enter, given as "uid", "name", "ip", "hwid". Refuses it while a ban matches,
// and notes the attempt with the ban.
Refusal check_bans(TestServer& server, const PropertyMap& visitor);

// A temporary password that is still valid. It is hashed like the server's own password, and can lead into a
// channel.
struct TemporaryPassword {
    std::string hash;
    ChannelId channel = 0;
    std::string channel_password;  // hashed
};
std::vector<TemporaryPassword> temporary_passwords(TestServer& server);

}  // namespace kq
