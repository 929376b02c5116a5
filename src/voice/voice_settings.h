#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// The user's sound devices, and how the user and the others are to sound. Stored in
// "audio-device-prefs.json".
struct VoiceSettings {
    std::string input_device_id = "default";
    std::string output_device_id = "default";
    std::string input_device_name;  // tried when no device has the id
    std::string output_device_name;
    std::string capture_backend = "wasapi";  // stored for the pages, without effect here
    std::string playback_backend = "wasapi";
    std::uint32_t master_volume = 100;      // percent
    std::uint32_t microphone_volume = 100;  // percent
    std::uint32_t playback_boost = 100;     // percent
    bool voice_activation = true;
    bool push_to_talk = false;
    float activation_threshold = 50;  // a level, see frame_level
    bool rnnoise = false;
    std::uint32_t noise_suppression_strength = 0;  // percent
    bool auto_gain = false;
    bool echo_cancellation = false;
    std::string voice_activation_mode = "volume-gate";  // or "hybrid", "automatic"
    bool operator==(const VoiceSettings&) const = default;
};

// Both functions may block. A damaged file is kept aside, and push-to-talk is turned on: users who had chosen
// it must not be heard without their key.
VoiceSettings load_voice_settings(const fs::path& folder);
Result<> store_voice_settings(const fs::path& folder, const VoiceSettings& settings);

// The keys are those of the file. One value of the wrong type is an error for the whole record; unknown keys
// are ignored.
Result<VoiceSettings> read_voice_settings(const Json& value);
Result<VoiceSettings> parse_voice_settings(std::string_view file);
Json voice_settings_json(const VoiceSettings& settings);
std::string voice_settings_text(
    const VoiceSettings& settings);  // as it stands in the file, in the order above

// A threshold as pages and old files write it: an amplitude between 0 and 1 becomes a level.
float normal_threshold(float threshold);

}  // namespace kq
