#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "features/voice/hotkey.h"
#include "platform/keyboard.h"
#include "session/registry.h"
#include "voice/voice_engine.h"

namespace kq {

// Decides by keys when the user talks, to whom he whispers, and which actions the pages carry out:
// push-to-talk, whisper holds (keys that whisper to certain people while they are pressed) and hotkey
// actions. Works whatever window is in front. Runtime thread only.
class TalkKeys {
  public:
    TalkKeys(TabRegistry& tabs, VoiceEngine& engine, Keyboard& keyboard);

    void configure_push_to_talk(bool enabled, std::string_view binding);
    void configure_whisper_holds(const Json& holds);
    void configure_actions(const Json& actions);

    void choose_whisper_target(Json target) {
        chosen_target = std::move(target);
    }  // as the pages describe it
    const Json& whisper_target() const { return chosen_target; }
    void hold_whisper();  // whispers to the chosen target until it is stopped
    void stop_whisper();
    void set_whisper_list(const Json& list);  // who hears the user while no whisper is held
    // The server on which the user speaks has changed: nobody there was meant.
    void forget_whisper();

  private:
    struct Binding {
        std::string id;
        Hotkey hotkey;
    };
    struct WhisperHold {
        WhisperTargets targets;
        std::optional<std::vector<std::string>> unique_ids;  // to look up the targets when the key goes down
        std::string label;
        std::uint64_t target_count = 0;  // as many as the user had chosen
    };

    void watch();
    void take(const PressedKeys& keys);
    void press_hold(const std::string& id);
    void release_hold(const std::string& id);
    void report_no_targets(std::uint64_t wanted);

    TabRegistry& tabs;
    VoiceEngine& engine;
    Keyboard& keyboard;

    std::optional<Hotkey> push_to_talk;
    std::map<std::string, WhisperHold> holds;
    std::vector<Binding> hold_keys, action_keys;

    bool talk_pressed = false;
    std::set<std::string> pressed_holds, pressed_actions;
    Json chosen_target;          // null = none
    std::string whisper_source;  // the hold or list that started the present whisper; empty = neither
    Time retry_at;               // no whisper starts by key before: one error is enough for an impatient user
};

}  // namespace kq
