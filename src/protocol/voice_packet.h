#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kq {

enum class Codec : std::uint8_t { opus_voice = 4, opus_music = 5 };

// The people and channels that a whisper reaches.
struct WhisperTargets {
    std::vector<std::uint64_t> channel_ids;
    std::vector<std::uint16_t> client_ids;
    bool operator==(const WhisperTargets&) const = default;
};

// 20 ms of a user's voice.
struct VoicePacket {
    // Who is talking. The server sets this id, so that clients cannot pretend to be others.
    std::uint16_t client_id = 0;
    std::uint16_t sequence = 0;  // each packet of a talker has the next number
    Codec codec = Codec::opus_voice;
    bool whisper = false;
    bool starts_spurt = false;  // set for the first packets after a pause
    std::string payload;        // an Opus frame; empty = the user has stopped talking
    WhisperTargets targets;     // who hears a whisper; only in packets to the server
    bool operator==(const VoicePacket&) const = default;
};

}  // namespace kq
