#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/registry.h"

namespace kq {

// Decides which tab carries the microphone and tells the voice engine. Call it after every change of the
// tabs, of the active one, of a connection's state and of the mute flags.
void sync_voice_routing(TabRegistry& registry);

// The microphone and the loudspeakers as the user sees them, on the active tab.
struct ShownMicrophone {
    bool muted = false;
    bool deafened = false;
    bool elsewhere = false;  // open on another tab
    bool operator==(const ShownMicrophone&) const = default;
};
ShownMicrophone shown_microphone(const TabRegistry& registry);

// One frame of the user's voice, to the tab that carries the microphone.
void forward_voice_uplink(TabRegistry& registry, UplinkFrame frame);

// Who hears a whisper on the server that the user speaks on. Both lists are empty when nobody does.
WhisperTargets resolve_whisper_targets(const TabRegistry& registry,
                                       const std::vector<std::string>& unique_ids,
                                       const std::vector<std::uint64_t>& channel_ids);

// Somebody starts or stops talking, as the voice engine reports it.
void apply_talk_update(TabRegistry& registry, const TalkUpdate& update);
// Clears who is marked as talking but no longer heard: once a second, for ever.
Task<> sweep_talking_clients(TabRegistry& registry);

}  // namespace kq
