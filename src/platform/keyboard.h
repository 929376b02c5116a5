#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace kq {

// A key or mouse button: its virtual-key code (0x41 is A, 0x70 is F1, 0x05 the first extra mouse button).
// Keys without such a code are named by a character that they type: character_key + U+00E4.
using KeyCode = std::uint32_t;
constexpr KeyCode character_key = 0x10000;

// Dead keys: on many keyboards these accents wait for the letter below them. X and Qt number such keys in
// this order.
constexpr std::u32string_view accents = U"`´^~¯˘˙¨˚˝ˇ¸˛";

struct PressedKeys {
    std::set<KeyCode> keys;            // those of the watched keys that are pressed
    bool own_window_in_front = false;  // the user types into a window of this program
    bool screen_hangs = false;  // the X server does not answer, so nobody reports when keys are released
};

// An action with a global keyboard shortcut, for desktops that do not let programs watch keys themselves.
struct Shortcut {
    std::string id;
    std::string description;  // for the desktop's own settings, where the user chooses the keys
    std::string wish;         // the keys that the program proposes, like "CTRL+F8"; may be empty
    bool operator==(const Shortcut&) const = default;
};

struct DesktopShortcuts {
    // The keys of each shortcut, by id, in the desktop's own words. Shortcuts without keys are missing.
    std::map<std::string, std::string> keys;
    std::set<std::string> pressed;  // ids of the pressed shortcuts
};

// Watches keys and mouse buttons, whichever window has the focus.
class Keyboard {
  public:
    virtual ~Keyboard() = default;

    // Tells which of these keys are pressed: soon after the call, and whenever that changes. Replaces what
    // was watched before; without keys nothing is watched and no time is spent. `changed` runs on a thread of
    // the keyboard and must not wait.
    virtual void watch(std::set<KeyCode> keys, std::function<void(PressedKeys)> changed) = 0;
    // Whether all keys can be watched. If not, pages still see the keys that are typed into them.
    virtual bool sees_all_keys() const { return true; }

    // Asks the desktop to watch these shortcuts, in place of earlier ones; an empty list asks for nothing.
    // `changed` runs on a thread of the keyboard and must not wait. It gets no value if the desktop watches
    // no shortcuts for programs.
    virtual void watch_shortcuts(std::vector<Shortcut>,
                                 std::function<void(std::optional<DesktopShortcuts>)> changed) {
        changed({});
    }
    virtual void open_shortcut_settings() {}  // opens the desktop's own settings
    // Call this once the desktop can find the program's entry, see `register_program`.
    virtual void program_is_registered() {}
};

// Where programs may not watch keys, as on Wayland, this keyboard never reports a pressed key, but it may
// offer shortcuts.
std::unique_ptr<Keyboard> make_keyboard();
std::unique_ptr<Keyboard> make_desktop_keyboard();  // offers shortcuts only

}  // namespace kq
