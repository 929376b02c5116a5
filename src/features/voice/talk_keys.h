#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "features/voice/hotkey.h"
#include "features/voice/whispers.h"
#include "platform/keyboard.h"
#include "runtime/wishes.h"
#include "voice/voice_engine.h"

namespace kq {

// Decides by keys when the user talks, when he whispers, and which actions the pages carry out: push-to-talk,
// whisper keys, which are held while he whispers to certain people, and hotkey actions. Works whatever window
// is in front. Runtime thread only.
class TalkKeys {
  public:
    TalkKeys(Runtime& runtime, VoiceEngine& engine, Keyboard& keyboard, Whispers& whispers);

    void configure_push_to_talk(bool enabled, std::string_view binding);
    void configure_whispers(const Json& list);
    // Keys that do something: `pressed` hears the id, which nobody else uses. They end with their owner. A
    // key that is held already has been pressed for something else.
    void configure_actions(const Scope& owner, const Json& actions,
                           std::function<void(const std::string& id)> pressed);

    // The window whose page hears the user's keys itself: none during a menu or dialog, nor where somebody
    // else's page is in front.
    std::string page_in_front;
    // Where in a page of ours the keys go, until it says otherwise or has gone.
    struct Focus {
        std::string window;
        bool is_in_frame = false;       // somebody else's page hears them instead
        std::set<std::string> written;  // actions whose keys only write something there
    };
    void set_focus(const Scope& page, Focus focus) { focuses.set(page, std::move(focus)); }
    // An action of the user's that the page in front hears itself.
    std::function<void(const std::string& id)> leave_to_page = [](auto&) {};

    // While the user chooses a key there, none does anything, and the desktop leaves to the page those that
    // it watches for us: he may choose one that he has already.
    void rest_for(const Scope& page, bool chooses);

    // Keys that a page sees itself, where this keyboard cannot: ids of whispers, and the one for
    // push-to-talk. Held until it says otherwise, or has gone; and while one is held it says so again and
    // again: of a page that hangs nobody would hear that the key was let go.
    static constexpr std::string_view talk_key_id = "push-to-talk";
    static constexpr milliseconds held_for{1500};
    void set_held_in_page(const std::string& window, Scope page, std::set<std::string> ids);
    // It no longer sees whether they are held. Whoever whispers then may go on speaking: to nobody, rather
    // than to all.
    void lose_keys_of_page(const std::string& window);
    std::function<void()> close_microphone = [] {};
    bool sees_all_keys() const { return keyboard.sees_all_keys(); }

    // Where the desktop watches the keys for us, the user chooses them there, and these are its words for
    // them, by the ids above. None where it does not; empty as long as he does not want it.
    void use_desktop_shortcuts(bool wanted);
    void open_desktop_settings() { keyboard.open_shortcut_settings(); }
    const std::optional<DesktopShortcuts>& desktop_shortcuts() const { return desktop; }
    bool works_in_background(std::string_view id) const {
        return sees_all_keys() || (desktop && desktop->keys.contains(std::string(id)));
    }
    std::function<void()> changed = [] {};  // what the keys are on the desktop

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

    void watch();
    void offer_shortcuts();
    void follow_keys();
    void keep_whisper_from_all();                   // when its key is lost from sight
    void pass_over(const std::set<KeyCode>& keys);  // for actions, as long as they are held
    const Focus* focus_in_front() const;            // null = the page there has told of none
    bool is_own_page_in_front() const;
    bool is_down(const Binding& binding) const;  // as this keyboard or a page says
    bool is_down_on_desktop(const Binding& binding) const;
    bool is_part_of_any(const Binding& binding, const std::vector<Binding>& chords) const;
    bool means_someone(const Binding& binding);

    Runtime& runtime;
    VoiceEngine& engine;
    Keyboard& keyboard;
    Whispers& whispers;

    std::optional<Binding> push_to_talk;
    std::vector<Binding> whisper_keys;
    Wishes<Actions> actions{[this] { watch(); }};
    Wishes<Focus> focuses;
    Wishes<bool> choosing{[this] { watch(); }};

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
    std::set<std::string> pressed_actions;
    std::set<std::string> used_up;  // talk and whisper keys that were part of a longer whisper key
};

}  // namespace kq
