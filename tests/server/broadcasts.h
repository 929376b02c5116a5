#pragma once

#include "server/forwarding_unit.h"
#include "server/test_server.h"

namespace kq {

// A client shares its screen (type 1) or camera (type 0) with its channel.
struct Broadcast {
    std::uint64_t id = 0;
    ClientId client = 0;
    std::uint64_t type = 0, ssrc = 0, audio_ssrc = 0;
    std::set<ClientId> viewers;
};

struct Broadcasts {
    std::vector<Broadcast> all;
    std::uint64_t last_id = 0;
    std::unique_ptr<ForwardingUnit> unit;  // null = clients only exchange commands, and no media
};

// Makes the server forward pictures and sound between clients. It starts a child process for this, which runs
// `script`, see forwarding.mjs.
void forward_media(TestServer& server, const std::string& script);

// Call this after a client has left the channel or the server. Ends the client's own broadcasts, and no
// longer sends it the broadcasts of others.
void end_broadcasts_of(TestServer& server, ClientId client);

}  // namespace kq
