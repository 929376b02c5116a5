#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kq {

enum class Codec : std::uint8_t { opus_voice = 4, opus_music = 5 };

// Who hears a whisper.
struct WhisperTargets {
    std::vector<std::uint64_t> channel_ids;
    std::vector<std::uint16_t> client_ids;
    bool operator==(const WhisperTargets&) const = default;
};

// One frame of somebody's voice.
struct VoicePacket {
    std::uint16_t client_id = 0;  // who talks; set by the server, whatever the talker's client claims
    std::uint16_t sequence = 0;   // counts up by one for each packet of a talker
    Codec codec = Codec::opus_voice;
    bool whisper = false;
    bool starts_spurt = false;  // set on the first packets of a spurt
    std::string payload;        // one Opus frame; empty = the spurt has ended
    WhisperTargets targets;     // of a whisper on its way to the server
    bool operator==(const VoicePacket&) const = default;
};

}  // namespace kq
