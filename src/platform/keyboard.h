#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>

namespace kq {

// A key or mouse button: its virtual-key code (0x41 is A, 0x70 is F1, 0x05 the first extra mouse button).
// Keys without such a code are named by a character that they type: character_key + U+00E4.
using KeyCode = std::uint32_t;
constexpr KeyCode character_key = 0x10000;

struct PressedKeys {
    std::set<KeyCode> keys;            // of the watched ones
    bool own_window_in_front = false;  // the user types into a window of this program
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
};

// On a screen that does not let us see the keys, as Wayland's, none is ever pressed.
std::unique_ptr<Keyboard> make_keyboard();

}  // namespace kq
