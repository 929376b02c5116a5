#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/registry.h"

namespace kq {

// Decides which tab carries the microphone and tells the voice engine. Call it after every change of the
// tabs, of the active one, of a connection's state and of the mute flags.
void sync_voice_routing(TabRegistry& registry);
// The first half of it: the engine does not know yet.
VoiceRouting route_microphone(TabRegistry& registry);

// The microphone and the loudspeakers as the user sees them.
struct ShownMicrophone {
    bool muted = false;      // on every tab
    bool deafened = false;   // on the active tab
    bool elsewhere = false;  // open on another tab than the active one
    bool operator==(const ShownMicrophone&) const = default;
};
ShownMicrophone shown_microphone(const TabRegistry& registry);
Json microphone_json(const TabRegistry& registry);  // for the pages, and who hears the user

// One frame of the user's voice, to the tab that carries the microphone.
void forward_voice_uplink(TabRegistry& registry, UplinkFrame frame);

// As many as one packet can name beside the voice in it.
constexpr std::size_t most_whisper_people = 255, most_whisper_channels = 32;

// The tab that hears the user, or would if he opened the microphone now. Null when there is none.
std::shared_ptr<Tab> speaking_tab(const TabRegistry& registry);
std::string server_of(const Tab& tab);  // as an Audience remembers it
// Who of an audience is there now. Both lists are empty when nobody is.
WhisperTargets find_audience(const Tab& tab, const Audience& audience);

// Somebody starts or stops talking, as the voice engine reports it.
void apply_talk_update(TabRegistry& registry, const TalkUpdate& update);
// The address of the server that has heard the user last, "" = none.
std::string server_spoken_to(const Settings& settings);
// Clears who is marked as talking but no longer heard: once a second, for ever.
Task<> sweep_talking_clients(TabRegistry& registry);

}  // namespace kq
