#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "protocol/voice_packet.h"

namespace kq {

// Who hears a whisper. People are named by their unique ids, which outlast a connection: client numbers are
// given to other people later.
struct Audience {
    std::string server;  // where the audience was chosen; on other servers it reaches nobody
    std::vector<std::string> unique_ids;
    std::vector<std::uint64_t> channel_ids;
    // The channels' names when the user chose them. If a channel has another name now, it is another channel.
    // Empty = any name.
    std::vector<std::string> channel_names;
};

// One encoded 20 ms frame of the user's voice on its way to the transmitting connection.
struct UplinkFrame {
    std::string payload;                      // one Opus frame; empty = the spurt has ended
    std::shared_ptr<const Audience> whisper;  // none = everybody in the channel
    bool starts_spurt = false;
    std::string connection_id;  // the connection that carried the microphone when the frame was made
};

// Somebody starts or stops talking.
struct TalkUpdate {
    std::optional<std::string> connection_id;  // none = the user
    std::uint16_t client_id = 0;
    bool talking = false;
    bool whispering = false;
};

// What the voice engine must know about the connections.
struct VoiceRouting {
    std::string transmit;        // the connection that carries the microphone; empty = none
    bool any_connected = false;  // else no microphone is needed
    std::vector<std::string> deafened_connections;
    bool operator==(const VoiceRouting&) const = default;
};

}  // namespace kq
