#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/registry.h"

namespace kq {

// Decides which tab carries the microphone and tells the voice engine. Call it after every change of the
// tabs, of the active one, of a connection's state and of the mute flags.
void sync_voice_routing(TabRegistry& registry);
// Only the first half of `sync_voice_routing`: the voice engine does not get the result yet.
VoiceRouting route_microphone(TabRegistry& registry);

// The microphone and the loudspeakers as the user sees them.
struct ShownMicrophone {
    bool muted = false;      // on every tab
    bool deafened = false;   // on the active tab
    bool elsewhere = false;  // open on another tab than the active one
    bool operator==(const ShownMicrophone&) const = default;
};
ShownMicrophone shown_microphone(const TabRegistry& registry);
Json microphone_json(const TabRegistry& registry);  // for the pages; also tells which tab hears the user

// Sends one frame of the user's voice to the server of the tab that carries the microphone.
void forward_voice_uplink(TabRegistry& registry, UplinkFrame frame);

// The most people and channels that fit into one packet beside the voice.
constexpr std::size_t most_whisper_people = 255, most_whisper_channels = 32;

// The tab that hears the user, or would if the user opened the microphone now. Null when there is none.
std::shared_ptr<Tab> speaking_tab(const TabRegistry& registry);
std::string server_of(const Tab& tab);  // the id by which an `Audience` remembers the server
// The people and channels of an audience that are there now. Both lists are empty if there are none.
WhisperTargets find_audience(const Tab& tab, const Audience& audience);

// Takes the news that somebody starts or stops talking from the voice engine.
void apply_talk_update(TabRegistry& registry, const TalkUpdate& update);
// The address of the server that has heard the user last, "" = none.
std::string server_spoken_to(const Settings& settings);
// Once a second, for ever: removes the talking mark from people who are no longer heard.
Task<> sweep_talking_clients(TabRegistry& registry);

}  // namespace kq
