#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// Which file of a sound pack's folder is heard at which event: "channel.joined" -> "moved.wav".
using SoundFiles = std::map<std::string, std::string>;
inline constexpr std::size_t most_sounds =
    500;  // that are read; pages get them all, and know some sixty events

// The `settings.ini` that packs of other voice clients bring.
struct PackSettings {
    std::string name = "Imported Soundpack";
    std::optional<std::string> author, version;
    SoundFiles files;  // also what follows from the folder's other files
};
PackSettings read_pack_settings(std::string_view text, const fs::path& folder);

// All events that have a sound, in their order.
std::set<std::string_view> sound_event_names();
// The one with this name, or with this key in other clients, in upper or lower case. "" = none.
std::string_view sound_event_called(const std::string& name);

// Sound files right in the folder that are named after an event: "channel.joined.wav".
SoundFiles sounds_by_name(const fs::path& folder);

}  // namespace kq
