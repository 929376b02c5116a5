#pragma once

#include "server/test_server.h"

namespace kq {

// Somebody at the door: "uid", "name", "ip", "hwid".
// Refused while a ban fits him, and the ban remembers that he was here.
Refusal check_bans(TestServer& server, const PropertyMap& visitor);

// Those that still let people in, hashed like the server's own, with the channel to which each leads.
struct TemporaryPassword {
    std::string hash;
    ChannelId channel = 0;
    std::string channel_password;  // hashed
};
std::vector<TemporaryPassword> temporary_passwords(TestServer& server);

}  // namespace kq
