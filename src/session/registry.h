#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/files.h"
#include "ipc/events.h"
#include "runtime/changes.h"
#include "session/session.h"
#include "session/settings.h"

namespace kq {

// The user's choice for microphone and loudspeakers; kept in "audio-prefs.json".
struct MuteState {
    bool input_muted = false;
    bool output_muted = false;
    bool mic_muted_before_deafen = false;
    auto operator<=>(const MuteState&) const = default;
};

// What the tabs ask of the voice engine. Called on the runtime thread; none of them waits.
struct VoiceControls {
    std::function<void(const VoiceRouting&)> apply_routing = [](auto&) {};
    std::function<void(const std::string& connection_id)> remove_connection = [](auto&) {};
    std::function<std::set<std::uint16_t>(const std::string& connection_id)> talking_clients = [](auto&) {
        return std::set<std::uint16_t>();
    };
    std::function<bool()> is_transmitting = [] { return false; };
    std::function<void(const std::string& connection_id, VoicePacket)> play = [](auto&, auto) {};
};

using NotificationHook = std::function<void(Tab& tab, const Command& command)>;

// All tabs, and what they share. Runtime thread only.
struct TabRegistry {
    TabRegistry(Runtime& runtime, Events& events, Settings& settings);  // reads the mute preference

    Runtime& runtime;
    Events& events;
    Settings& settings;
    fs::path data_dir;  // the folder of the settings
    VoiceControls voice;
    // The licence class of a server that was looked up lately, 0 = unknown. The feature that asks for it sets
    // this.
    std::function<std::int64_t(const std::string& address)> cached_license = [](auto&) { return 0; };
    // Calls `hook` for every command of this name that the server sends, be it news or a row of an answer.
    // The session is updated first; the hooks of a name run in the order in which they were added.
    // "notifymusic*" stands for all names that begin with "notifymusic".
    void follow(std::string command, NotificationHook hook) {
        followers[std::move(command)].push_back(std::move(hook));
    }
    std::unordered_map<std::string, std::vector<NotificationHook>> followers;

    // Tells when a tab looks different, when tabs were opened, closed or activated, and when the user's voice
    // has changed.
    Changes changes;
    Changes talking;  // somebody begins or stops talking

    std::vector<std::shared_ptr<Tab>> tabs;  // in the order of their opening
    std::optional<std::string> active;       // connection id
    std::optional<std::string> transmit;     // the tab that carries the microphone
    // Where the microphone was open when the user closed it, and the tab that was in front then.
    struct ClosedMicrophone {
        std::string tab;
        std::optional<std::string> in_front;
        bool with_sound = false;  // muted by the sound key, which opens it again
        auto operator<=>(const ClosedMicrophone&) const = default;
    };
    std::optional<ClosedMicrophone> closed_microphone;
    MuteState preferred;
    std::function<void(MuteState)> keep_preferred;

    std::shared_ptr<Tab> find(const std::string& id) const;  // null when there is none
    std::shared_ptr<Tab> active_tab() const;
};

}  // namespace kq
