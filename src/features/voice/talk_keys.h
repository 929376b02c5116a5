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
#include "runtime/values_by_owner.h"
#include "voice/voice_engine.h"

namespace kq {

// Global keys: push-to-talk, whisper keys, which let the user speak to certain people while they are held,
// and hotkeys for other actions. They work whichever window has the focus. Runtime thread only.
class TalkKeys {
  public:
    TalkKeys(Runtime& runtime, VoiceEngine& engine, Keyboard& keyboard, Whispers& whispers);

    void configure_push_to_talk(bool enabled, std::string_view binding);
    void configure_whispers(const Json& list);
    // Sets the owner's hotkeys. `pressed` is called with the id of the hotkey that the user has pressed; ids
    // are unique among all owners. The hotkeys are removed when the owner's scope ends. A key that is already
    // held does not count as pressed.
    void configure_actions(const Scope& owner, const Json& actions,
                           std::function<void(const std::string& id)> pressed);

    // The label of the focused window, if its page is ours and receives the user's keys itself. Empty while a
    // menu or dialog is open, or while the focus is in a page that is not ours.
    std::string page_in_front;
    // Where the keyboard focus is within one of our pages, as that page has reported it. A report is valid
    // until the next one, or until the page is gone.
    struct Focus {
        std::string window;
        bool is_in_frame = false;       // the focus is in a frame with a page that is not ours
        std::set<std::string> written;  // actions whose keys would type text into the focused field
    };
    void set_focus(const Scope& page, Focus focus) { focuses.set(page, std::move(focus)); }
    // Called when the user presses a hotkey while one of our own pages has the focus and receives the key
    // itself. That page then carries out the hotkey's action, and the hotkey's own callback is not called.
    std::function<void(const std::string& id)> leave_to_page = [](auto&) {};

    // Call this when the user begins or stops choosing a key in a page. Meanwhile all hotkeys are off, and
    // the desktop's shortcuts are removed, so that the page receives every key, even one that is already in
    // use.
    void set_choosing(const Scope& page, bool chooses);

    // Some desktops do not let the program watch the keyboard. There, each page reports which push-to-talk
    // and whisper keys the user holds: `ids` contains `talk_key_id` and the ids of whisper keys. A report is
    // valid until the next one, or until the page is gone. While a key is held, the page has to repeat the
    // report within `held_for`. Otherwise the key counts as released, because the page may hang.
    static constexpr std::string_view talk_key_id = "push-to-talk";
    static constexpr milliseconds held_for{1500};
    void set_held_in_page(const std::string& window, Scope page, std::set<std::string> ids);
    // Call this when the page can no longer see whether its keys are held. If the user was whispering, the
    // microphone is muted: otherwise everybody would hear the rest of the whisper.
    void lose_keys_of_page(const std::string& window);
    std::function<void()> close_microphone = [] {};
    bool sees_all_keys() const { return keyboard.sees_all_keys(); }

    // Some desktops do not let programs watch keys, but offer shortcuts. The user chooses their keys in the
    // desktop's settings. `desktop_shortcuts` maps our ids, like `talk_key_id`, to the desktop's names for
    // these keys. It is nullopt on other desktops, and empty as long as the user does not want such
    // shortcuts.
    void use_desktop_shortcuts(bool wanted);
    void open_desktop_settings() { keyboard.open_shortcut_settings(); }
    const std::optional<DesktopShortcuts>& desktop_shortcuts() const { return desktop; }
    bool works_in_background(std::string_view id) const {
        return sees_all_keys() || (desktop && desktop->keys.contains(std::string(id)));
    }
    std::function<void()> changed = [] {};  // called when the desktop's shortcuts have changed

  private:
    struct Binding {
        std::string id;
        Hotkey hotkey;
        std::string text = "";         // as pages write it: "ctrl+f8"
        std::string description = "";  // shown in the desktop's settings
    };
    struct Actions {
        std::vector<Binding> keys;
        std::function<void(const std::string& id)> pressed;
    };

    void watch();
    std::vector<Shortcut> wanted_shortcuts() const;
    void offer_shortcuts();
    // After the program's start, plugins add their keys one after the other. GNOME forgets the keys that are
    // missing in a list, and asks the user about them when they are back. So there the first list waits until
    // it has not changed for five seconds.
    Task<> offer_first_shortcuts();
    void follow_keys();
    // mutes if the program cannot see whether a whisper key is still held
    void mute_if_whisper_key_is_lost();
    // Call this when the program begins to watch `keys`. If the user already holds some of them, the hotkeys
    // with these keys do nothing until the user has released them and pressed them again.
    void ignore_held_actions(const std::set<KeyCode>& keys);
    // what the focused page has last reported about its focus; null = nothing yet
    const Focus* focus_in_front() const;
    bool is_own_page_in_front() const;
    bool is_down(const Binding& binding) const;  // whether the keyboard or a page reports it as pressed
    bool is_down_on_desktop(const Binding& binding) const;
    bool is_part_of_any(const Binding& binding, const std::vector<Binding>& chords) const;
    bool counts_as_pressed(const Binding& binding);

    Runtime& runtime;
    VoiceEngine& engine;
    Keyboard& keyboard;
    Whispers& whispers;

    std::optional<Binding> push_to_talk;
    std::vector<Binding> whisper_keys;
    ValuesByOwner<Actions> actions{[this] { watch(); }};
    ValuesByOwner<Focus> focuses;
    ValuesByOwner<bool> choosing{[this] { watch(); }};

    PressedKeys pressed;
    // `watched` has all keys that the program watches. `fresh` has the new ones among them: the keyboard has
    // not reported yet whether they are pressed.
    std::set<KeyCode> watched, fresh;
    std::uint64_t watches = 0;
    struct HeldKeys {
        std::set<std::string> ids;
        Scope::Ending page_ends;
        Time until;
    };
    std::map<std::string, HeldKeys> held_in_pages;  // by window
    bool wants_desktop = false;
    bool has_started = false;  // the main window's page has told whether the user wants the shortcuts
    bool waits_for_plugins = false;
    std::optional<DesktopShortcuts> desktop;
    bool talk_pressed = false;
    std::set<std::string> pressed_actions;
    // Push-to-talk and whisper keys that the user has pressed only as a part of a longer whisper key, like F8
    // in Ctrl+F8. They count only after they were released and pressed again.
    std::set<std::string> used_up;
};

}  // namespace kq
