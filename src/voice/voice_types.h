#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "protocol/voice_packet.h"

namespace kq {

// The people and channels that hear a whisper. People are stored by their unique ids, because the server
// gives client ids to other people later.
struct Audience {
    // The server on which the user has chosen these people and channels. On other servers nobody hears the
    // whisper.
    std::string server;
    std::vector<std::string> unique_ids;
    std::vector<std::uint64_t> channel_ids;
    bool operator==(const Audience&) const = default;
};
// Whether both are the same people and channels; null = everybody.
inline bool is_same(const std::shared_ptr<const Audience>& one,
                    const std::shared_ptr<const Audience>& other) {
    return one == other || (one && other && *one == *other);
}

// 20 ms of the user's encoded voice, on the way to the server on which they talk.
struct UplinkFrame {
    std::string payload;                      // an Opus frame; empty = the user has stopped talking
    std::shared_ptr<const Audience> whisper;  // null = everybody in the channel
    bool starts_spurt = false;
    std::string connection_id;  // the connection on which the user talked when the frame was recorded
};

// A person starts or stops talking.
struct TalkUpdate {
    std::optional<std::string> connection_id;  // nullopt = the person is the user of this program
    std::uint16_t client_id = 0;
    bool talking = false;
    bool whispering = false;
};

// What the voice engine must know about the connections to servers.
struct VoiceRouting {
    std::string transmit;        // the connection on which the user talks; empty = none
    bool any_connected = false;  // if false, no microphone is needed
    std::vector<std::string> deafened_connections;
    bool operator==(const VoiceRouting&) const = default;
};

}  // namespace kq
