#pragma once

#include "server/forwarding_unit.h"
#include "server/test_server.h"

namespace kq {

// A screen (type 1) or a camera (type 0) that somebody shows to his channel.
struct Broadcast {
    std::uint64_t id = 0;
    ClientId client = 0;
    std::uint64_t type = 0, ssrc = 0, audio_ssrc = 0;
    std::set<ClientId> viewers;
};

struct Broadcasts {
    std::vector<Broadcast> all;
    std::uint64_t last_id = 0;
    std::unique_ptr<ForwardingUnit> unit;  // without one only the words are exchanged
};

// Pictures and sound go through a child process from now on: that script.
void forward_media(TestServer& server, const std::string& script);

// He has gone, or to another channel: what he showed is no longer there, and he watches nothing.
void end_broadcasts_of(TestServer& server, ClientId client);

}  // namespace kq
