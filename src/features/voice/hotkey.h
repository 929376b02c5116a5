#pragma once

#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "platform/keyboard.h"

namespace kq {

// Keys that are pressed together, as the pages write them: "ctrl+shift+x", "mouse4".
struct Hotkey {
    // Each is pressed when one of its codes is: "ctrl" is left or right.
    std::vector<std::vector<KeyCode>> keys;
    bool ends_with_mouse = false;
    bool operator==(const Hotkey&) const = default;
};

// None when a part of the text is no key.
std::optional<Hotkey> parse_hotkey(std::string_view text);

// The same keys as desktops write them, "CTRL+SHIFT+x"; empty for those that have no name of all desktops.
std::string shortcut_wish(std::string_view binding);

bool is_pressed(const Hotkey& hotkey, const std::set<KeyCode>& pressed);

// Whoever presses the longer one presses this one, too: F8 is part of Ctrl+F8.
bool is_part_of(const Hotkey& hotkey, const Hotkey& longer);

}  // namespace kq
