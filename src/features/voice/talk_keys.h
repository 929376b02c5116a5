#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "features/voice/hotkey.h"
#include "platform/keyboard.h"
#include "runtime/wishes.h"
#include "session/registry.h"
#include "voice/voice_engine.h"

namespace kq {

// Decides by keys when the user talks, to whom he whispers, and which actions the pages carry out:
// push-to-talk, whisper holds (keys that whisper to certain people while they are pressed) and hotkey
// actions. Works whatever window is in front. Runtime thread only.
class TalkKeys {
  public:
    TalkKeys(TabRegistry& tabs, VoiceEngine& engine, Keyboard& keyboard);

    // Whose our pages' choices are: what one has begun, any other may change or end.
    const Scope user;

    void configure_push_to_talk(bool enabled, std::string_view binding);
    void configure_whisper_holds(const Json& holds);
    // Keys that do something: `pressed` hears the id, which nobody else uses. They end with their owner. A
    // key that is held already has been pressed for something else.
    void configure_actions(const Scope& owner, const Json& actions,
                           std::function<void(const std::string& id)> pressed);

    // Then the page hears the user's keys itself: not in a dialog, nor where a window shows somebody else's.
    bool is_own_page_in_front = false;

    // Keys that a page sees itself, where this keyboard cannot: ids of whispers, and the one for
    // push-to-talk. Held until it says otherwise, or has gone; and while one is held it says so again and
    // again: of a page that hangs nobody would hear that the key was let go.
    static constexpr std::string_view talk_key_id = "push-to-talk";
    static constexpr milliseconds held_for{1500};
    void set_held_in_page(const std::string& window, Scope page, std::set<std::string> ids);
    bool sees_all_keys() const { return keyboard.sees_all_keys(); }

    // Where the desktop watches the keys for us, the user chooses them there, and these are its words for
    // them, by the ids above. None where it does not; empty as long as he does not want it.
    void use_desktop_shortcuts(bool wanted);
    void open_desktop_settings() { keyboard.open_shortcut_settings(); }
    const std::optional<DesktopShortcuts>& desktop_shortcuts() const { return desktop; }
    bool works_in_background(std::string_view id) const {
        return sees_all_keys() || (desktop && desktop->keys.contains(std::string(id)));
    }
    std::function<void()> changed = [] {};  // what the keys are on the desktop, or whom a whisper reaches

    // The last one who chooses decides whom a whisper reaches, until his choice ends with him or he takes it
    // back. Numbers of people mean those who have them now, on the server that the target names
    // ("connectionId") or else on the one that hears the user.
    void choose_whisper_target(const Scope& owner, Json target);  // as the pages describe it; null = none
    Json whisper_target() const;  // during a whisper those whom it reaches, whoever chooses others meanwhile
    // What our pages begin is the user's: any of them may end it.
    void hold_whisper();  // to the chosen target
    void stop_whisper();

    // Who hears the user on a server while no whisper is held: kept while he is muted, over a new login and
    // while another server hears him. What he has said to a few is never for all only because he was
    // elsewhere.
    Result<> set_whisper_list(const Json& list);                       // the server as for a whisper's target
    std::optional<WhisperTargets> whisper_list(const Tab& tab) const;  // who is there; none = everybody hears
    void follow_microphone();

  private:
    struct Binding {
        std::string id;
        Hotkey hotkey;
        std::string text = "";         // as the pages write it
        std::string description = "";  // for the desktop
    };
    struct Actions {
        std::vector<Binding> keys;
        std::function<void(const std::string& id)> pressed;
    };
    struct Target {
        Json shown;
        std::shared_ptr<const Audience> people;
    };
    struct WhisperHold {
        std::vector<std::string> unique_ids;
        std::vector<std::uint64_t> channel_ids;
        std::vector<std::uint16_t> client_ids;
        std::string label;
        std::string server;              // whose the channels are; empty = whichever hears the user
        bool to_chosen = false;          // also to whom somebody beside the user has chosen last: a plugin
        std::uint64_t target_count = 0;  // as many as the user had chosen
    };

    void watch();
    void offer_shortcuts();
    void follow_keys();
    void pass_over(const std::set<KeyCode>& keys);  // for actions, as long as they are held
    bool is_held(std::string_view id) const;        // in a page, or as the desktop says
    void press_hold(const std::string& id);
    void release_hold(const std::string& id);
    std::shared_ptr<Tab> server_of_wish(const Json& wish) const;
    static std::shared_ptr<const Audience> audience(const Tab* tab, std::vector<std::string> unique_ids,
                                                    std::vector<std::uint64_t> channel_ids,
                                                    const std::vector<std::uint16_t>& client_ids);
    // Whispers to whoever of the audience is there: to nobody, rather than to everybody, if nobody is.
    void whisper_to(const Target& target, std::uint64_t wanted);

    TabRegistry& tabs;
    VoiceEngine& engine;
    Keyboard& keyboard;

    std::optional<Hotkey> push_to_talk;
    std::string push_to_talk_text;
    std::map<std::string, WhisperHold> holds;
    std::vector<Binding> hold_keys;
    Wishes<Actions> actions{[this] { watch(); }};

    PressedKeys pressed;
    std::set<KeyCode> watched, fresh;  // the fresh ones until the keyboard has told of them
    std::uint64_t watches = 0;
    struct HeldKeys {
        std::set<std::string> ids;
        Scope::Ending page_ends;
        Time until;
    };
    std::map<std::string, HeldKeys> held_in_pages;  // by window
    bool wants_desktop = false;
    std::optional<DesktopShortcuts> desktop;
    bool talk_pressed = false;
    std::set<std::string> pressed_holds, pressed_actions;
    Wishes<Target> targets{[this] { changed(); }};
    // Of the present whisper, or the last one.
    Target held_target;
    std::map<std::string, std::shared_ptr<const Audience>> lists;  // by server
    std::string whisper_source;  // the hold or list that started the present whisper; empty = neither
    Time complain_at;            // not before: one error is enough for an impatient user
};

}  // namespace kq
