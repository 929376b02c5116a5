#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/registry.h"

namespace kq {

// Decides on which tab the user talks, and tells the voice engine. Call this after each change of the tabs,
// the active tab, a connection's state or the mute state.
void sync_voice_routing(TabRegistry& registry);
// Decides on which tab the user talks and returns the result. Does not tell the voice engine, unlike
// `sync_voice_routing`.
VoiceRouting route_microphone(TabRegistry& registry);

// The state of the microphone and the sound as the main window shows it.
struct ShownMicrophone {
    bool muted = false;      // muted on all tabs
    bool deafened = false;   // sound off on the active tab
    bool elsewhere = false;  // the microphone is open, but not on the active tab
    // Turning on the sound of the active tab also opens its microphone.
    bool opens_with_sound = false;
    bool operator==(const ShownMicrophone&) const = default;
};
ShownMicrophone shown_microphone(const TabRegistry& registry);
// Returns the result of `shown_microphone` as JSON for the pages, with the id of the tab on which the user
// talks.
Json microphone_json(const TabRegistry& registry);

// Sends one frame of the user's voice to the server on which they are talking.
void forward_voice_uplink(TabRegistry& registry, UplinkFrame frame);

// How many people and channels a whisper can have at most: their ids must fit into one packet together with
// the voice.
constexpr std::size_t most_whisper_people = 255, most_whisper_channels = 32;

// Returns the tab whose server hears the user, or would hear them if they opened the microphone now. Null =
// there is none.
std::shared_ptr<Tab> speaking_tab(const TabRegistry& registry);
// Returns the text that identifies the tab's server in `Audience::server`: the server's unique id, or its
// address if the unique id is not known.
std::string audience_server_id(const Tab& tab);
// Returns the people and channels of an audience that are on the server now. Both lists may be empty.
WhisperTargets find_audience(const Tab& tab, const Audience& audience);

// Call this if the voice engine reports that a person starts or stops talking.
void apply_talk_update(TabRegistry& registry, const TalkUpdate& update);
// Returns the address of the server on which the user has talked last; "" = none.
std::string server_last_talked_on(const Settings& settings);
// Runs for ever. Once a second, it removes the talking mark from people who have stopped talking.
Task<> sweep_talking_clients(TabRegistry& registry);

}  // namespace kq
