#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// The user's sound devices and settings for sound. Stored in "audio-device-prefs.json".
struct VoiceSettings {
    std::string input_device_id = "default";
    std::string output_device_id = "default";
    std::string input_device_name;  // the device with this name is used if no device has the id
    std::string output_device_name;
    std::string capture_backend = "wasapi";  // stored for the pages, but not used here
    std::string playback_backend = "wasapi";
    std::uint32_t master_volume = 100;      // percent
    std::uint32_t microphone_volume = 100;  // percent
    std::uint32_t playback_boost = 100;     // percent
    bool voice_activation = true;
    bool push_to_talk = false;
    float activation_threshold = 50;  // a loudness from 0 to 100, see `frame_level`
    bool rnnoise = false;
    std::uint32_t noise_suppression_strength = 0;  // percent
    bool auto_gain = false;
    bool echo_cancellation = false;
    // "volume-gate" = by loudness, "automatic" = by detecting speech, "hybrid" = both
    std::string voice_activation_mode = "volume-gate";
    bool operator==(const VoiceSettings&) const = default;
};

// Load and store the user's voice settings. Both functions may block. If the file is damaged,
// `load_voice_settings` keeps a copy of it and turns on push-to-talk: users who had chosen push-to-talk must
// not be heard without pressing their key.
VoiceSettings load_voice_settings(const fs::path& folder);
Result<> store_voice_settings(const fs::path& folder, const VoiceSettings& settings);

// Reads voice settings from JSON with the same keys as in the settings file. If one value has the wrong type,
// all settings are refused. Unknown keys are ignored.
Result<VoiceSettings> read_voice_settings(const Json& value);
Result<VoiceSettings> parse_voice_settings(std::string_view file);
Json voice_settings_json(const VoiceSettings& settings);
std::string voice_settings_text(
    // returns the content of the settings file, in the order of `VoiceSettings`
    const VoiceSettings& settings);

// Converts a threshold from pages or old files: an amplitude between 0 and 1 becomes a level.
float normal_threshold(float threshold);

}  // namespace kq
