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

// On many keyboards they wait for the letter below them. X and Qt number such keys in this order.
constexpr std::u32string_view accents = U"`´^~¯˘˙¨˚˝ˇ¸˛";

struct PressedKeys {
    std::set<KeyCode> keys;            // of the watched ones
    bool own_window_in_front = false;  // the user types into a window of this program
    bool screen_hangs = false;         // so that nobody tells when they are let go
};

// Something that the user wants to do by keys in any window, where only the desktop may watch them.
struct Shortcut {
    std::string id;
    std::string description;  // for the desktop's own settings, where the user chooses the keys
    std::string wish;         // the keys proposed to him, like "CTRL+F8"; may be empty
    bool operator==(const Shortcut&) const = default;
};

struct DesktopShortcuts {
    std::map<std::string, std::string> keys;  // in the desktop's words, by id; those without keys are missing
    std::set<std::string> pressed;            // ids
};

// Keys and mouse buttons, whatever window is in front.
class Keyboard {
  public:
    virtual ~Keyboard() = default;

    // Tells which of these keys are pressed: soon after the call, and whenever that changes. Replaces what
    // was watched before; without keys nothing is watched and no time is spent. `changed` runs on a thread of
    // the keyboard and must not wait.
    virtual void watch(std::set<KeyCode> keys, std::function<void(PressedKeys)> changed) = 0;
    virtual bool sees_all_keys() const { return true; }  // false = pages see their own, nobody the others

    // Asks the desktop for these shortcuts, in place of those before; without any it is left alone. `changed`
    // runs as above, with none where the desktop watches nothing for programs.
    virtual void watch_shortcuts(std::vector<Shortcut>,
                                 std::function<void(std::optional<DesktopShortcuts>)> changed) {
        changed({});
    }
    virtual void open_shortcut_settings() {}  // the desktop's own
    virtual void program_is_registered() {}   // the desktop can find its entry: see register_program
};

// On a screen that does not let us see the keys, as Wayland's, none is ever pressed; there may be shortcuts.
std::unique_ptr<Keyboard> make_keyboard();
std::unique_ptr<Keyboard> make_desktop_keyboard();  // shortcuts only

}  // namespace kq
