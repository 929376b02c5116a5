#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/files.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/runtime.h"
#include "session/session.h"

namespace kq {

// How the user wants his microphone and loudspeakers; kept in "audio-prefs.json".
struct MuteState {
    bool input_muted = false;
    bool output_muted = false;
    bool mic_muted_before_deafen = false;
};

// What the tabs ask of the voice engine.
struct VoiceControls {
    std::function<void(const VoiceRouting&)> apply_routing = [](auto&) {};
    std::function<void(const std::string& connection_id)> remove_connection = [](auto&) {};
    std::function<std::set<std::uint16_t>(const std::string& connection_id)> talking_clients = [](auto&) {
        return std::set<std::uint16_t>();
    };
    std::function<bool()> is_transmitting = [] { return false; };
    std::function<void(const std::string& connection_id, VoicePacket)> play = [](auto&, auto) {};
    // Speech meant for one server never reaches another: called when another tab carries the microphone.
    std::function<void()> forget_whisper = [] {};
};

// All open connections. Runtime thread only.
struct TabRegistry {
    TabRegistry(Runtime& runtime_, Events& events_, fs::path data_dir_);

    Runtime& runtime;
    Events& events;
    fs::path data_dir;
    VoiceControls voice;

    std::vector<std::shared_ptr<Tab>> tabs;  // in the order of their opening
    std::optional<std::string> active;       // connection id
    std::optional<std::string> transmit;     // the tab that carries the microphone
    MuteState preferred;

    std::shared_ptr<Tab> find(const std::string& id) const;  // null when there is none
    std::shared_ptr<Tab> active_tab() const;
};

// The tab that a page's request is meant for: the one it names, else the active one. Null when there is none;
// a request that names a tab which is gone never reaches another.
std::shared_ptr<Tab> current_tab(const TabRegistry& registry, const IpcRequest& request);

// Adds a tab with the mute flags that fit the others. The connection is the caller's business.
std::shared_ptr<Tab> add_tab(TabRegistry& registry, std::string id, const std::string& address,
                             const std::string& nickname, const std::string& privilege_key, bool has_other_tabs);

void emit_connections_changed(TabRegistry& registry);
Json connections_snapshot(const TabRegistry& registry);

// Decides which tab carries the microphone and tells the voice engine. Called after every change that matters.
void sync_voice_routing(TabRegistry& registry);
void forward_voice_uplink(TabRegistry& registry, UplinkFrame frame);
WhisperTargets resolve_whisper_targets(const TabRegistry& registry, const std::vector<std::string>& unique_ids,
                                       const std::vector<std::uint64_t>& channel_ids);

// Mutes, with what follows for the other tabs and for the server's view of us.
void set_input_muted(TabRegistry& registry, bool muted);
void set_output_muted(TabRegistry& registry, bool muted);

}  // namespace kq
