#pragma once

#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "platform/keyboard.h"

namespace kq {

// Keys that are pressed together. Pages write them like "ctrl+shift+x" or "mouse4".
struct Hotkey {
    // For each key of the hotkey, the codes that stand for it. Any one of these codes is enough: "ctrl" is
    // the left or the right key.
    std::vector<std::vector<KeyCode>> keys;
    bool ends_with_mouse = false;
    bool operator==(const Hotkey&) const = default;
};

// Reads a hotkey from a text. Returns nothing if any part of the text names no key.
std::optional<Hotkey> parse_hotkey(std::string_view text);

// Converts a hotkey to the form that desktops use, like "CTRL+SHIFT+x". Returns "" if one of its keys has no
// name that all desktops know.
std::string shortcut_wish(std::string_view binding);

bool is_pressed(const Hotkey& hotkey, const std::set<KeyCode>& pressed);

// Whether pressing the longer hotkey also presses the shorter one: F8 is part of Ctrl+F8.
bool is_part_of(const Hotkey& hotkey, const Hotkey& longer);

}  // namespace kq
