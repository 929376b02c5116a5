#pragma once

#include "server/forwarding_unit.h"
#include "server/test_server.h"

namespace kq {

// A screen (type 1) or a camera (type 0) that a client shows to its channel.
struct Broadcast {
    std::uint64_t id = 0;
    ClientId client = 0;
    std::uint64_t type = 0, ssrc = 0, audio_ssrc = 0;
    std::set<ClientId> viewers;
};

struct Broadcasts {
    std::vector<Broadcast> all;
    std::uint64_t last_id = 0;
    std::unique_ptr<ForwardingUnit> unit;  // null = no media is sent, clients only exchange commands
};

// From now on a child process that runs this script forwards the pictures and the sound.
void forward_media(TestServer& server, const std::string& script);

// Call this when a client has left the channel or the server. Ends the client's own broadcasts, and removes
// it from the viewers of all others.
void end_broadcasts_of(TestServer& server, ClientId client);

}  // namespace kq
