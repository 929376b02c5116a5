#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// Which file of a sound pack is played at which event: "channel.joined" -> "moved.wav".
using SoundFiles = std::map<std::string, std::string>;
// The largest number of sounds that are read from one pack. Pages use only some sixty of them, but receive
// all, so there must be a limit.
inline constexpr std::size_t most_sounds = 500;

// The content of `settings.ini`, a file in sound packs for other voice clients.
struct PackSettings {
    std::string name = "Imported Soundpack";
    std::optional<std::string> author, version;
    SoundFiles files;  // also sounds that `settings.ini` does not list, found by their file names
};
PackSettings read_pack_settings(std::string_view text, const fs::path& folder);

// The names of all events that have a sound.
std::set<std::string_view> sound_event_names();
// Finds the event with this name, or with this key in packs for other clients. Upper and lower case may
// differ. "" = none.
std::string_view sound_event_called(const std::string& name);

// Finds the sound files directly in the folder. The name of each file, without its ending, is the name of an
// event: "channel.joined.wav" is the sound of "channel.joined".
SoundFiles sounds_by_name(const fs::path& folder);

}  // namespace kq
