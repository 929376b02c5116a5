/*
 * Turns the text of a hotkey into key codes and compares these with pressed keys. `parse_hotkey`
 * splits the text at "+", and `parse_key` tries each name in the table, then as a numbered key,
 * then as a single character. The result holds a list of alternative codes for each key, which
 * `is_pressed` and `is_part_of` look up in a set. `shortcut_wish` works on the text alone, without
 * the parsed result.
 */
#include "features/voice/hotkey.h"

#include <algorithm>
#include <map>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

// "ctrl" and "shift" list a general code and the codes of both sides. "alt" leaves out the right
// key's 0xa5, so `is_part_of` has to add it.
const std::map<std::string_view, std::vector<KeyCode>> key_names{
    {"ctrl", {0x11, 0xa2, 0xa3}},
    {"control", {0x11, 0xa2, 0xa3}},
    {"ctrlleft", {0xa2}},
    {"controlleft", {0xa2}},
    {"ctrlright", {0xa3}},
    {"controlright", {0xa3}},
    {"shift", {0x10, 0xa0, 0xa1}},
    {"shiftleft", {0xa0}},
    {"shiftright", {0xa1}},
    {"alt", {0x12, 0xa4}},
    {"altleft", {0xa4}},
    {"altright", {0xa5}},
    {"altgraph", {0xa5}},
    {"meta", {0x5b, 0x5c}},
    {"os", {0x5b, 0x5c}},
    {"space", {0x20}},
    {"enter", {0x0d}},
    {"return", {0x0d}},
    {"tab", {0x09}},
    {"esc", {0x1b}},
    {"escape", {0x1b}},
    {"backspace", {0x08}},
    {"pause", {0x13}},
    {"insert", {0x2d}},
    {"delete", {0x2e}},
    {"home", {0x24}},
    {"end", {0x23}},
    {"pageup", {0x21}},
    {"pagedown", {0x22}},
    {"arrowup", {0x26}},
    {"arrowdown", {0x28}},
    {"arrowleft", {0x25}},
    {"arrowright", {0x27}},
    {"capslock", {0x14}},
    {"numlock", {0x90}},
    {"scrolllock", {0x91}},
    {"mouse3", {0x04}},
    {"mouse4", {0x05}},
    {"mouse5", {0x06}},
    {"*", {0x6a}},
    {"-", {0xbd, 0x6d}},
};

// Reads the number behind a prefix, such as 12 in "f12". Returns nothing if it is not from `low` to `high`.
std::optional<KeyCode> number_after(std::string_view prefix, std::string_view key, KeyCode low,
                                    KeyCode high) {
    if (!key.starts_with(prefix)) return {};
    auto number = parse_integer<std::uint16_t>(key.substr(prefix.size()));
    if (!number || *number < low || *number > high) return {};
    return *number;
}

// The key's codes; empty if the text names no key.
std::vector<KeyCode> parse_key(std::string_view key) {
    if (auto named = key_names.find(key); named != key_names.end()) return named->second;
    if (auto number = number_after("numpad", key, 0, 9)) return {0x60 + *number};
    // "f12" becomes 0x6f + 12 = 0x7b. "f25" is out of range and, being longer than one character,
    // ends as no key below.
    if (auto number = number_after("f", key, 1, 24)) return {0x6f + *number};
    if (auto number = number_after("vk", key, 0, 0xffff)) return {*number};
    // Only a single character can still be a key. `key` must not be empty, because `key[0]` is
    // read next; `parse_hotkey` drops empty names.
    if (first_characters(key, 1) != key) return {};
    if (key[0] >= 'a' && key[0] <= 'z') return {KeyCode(key[0] - 'a' + 'A')};
    if (key[0] >= '0' && key[0] <= '9') return {KeyCode(key[0])};
    auto letter = first_code_point(key);
    if (letter == 0) return {};
    return {character_key + letter};
}

}  // namespace

std::optional<Hotkey> parse_hotkey(std::string_view text) {
    Hotkey hotkey;
    std::vector<std::string> names;
    for (auto piece : split(text, '+'))
        if (auto name = trim(piece); !name.empty()) names.push_back(ascii_lower(name));
    // A lone "+" is split into empty pieces only, so the plus key has to be added by hand.
    if (names.empty() && trim(text) == "+") names.push_back("+");
    for (auto& name : names) {
        hotkey.keys.push_back(parse_key(name));
        if (hotkey.keys.back().empty()) return {};
        // Each round overwrites this, so the last key decides: true for "ctrl+mouse4", false for
        // "mouse4+ctrl".
        hotkey.ends_with_mouse = name.starts_with("mouse");
    }
    // A hotkey without keys would count as pressed all the time, because `all_of` is true for an
    // empty list.
    if (hotkey.keys.empty()) return {};
    return hotkey;
}

std::string shortcut_wish(std::string_view binding) {
    static const std::map<std::string_view, const char*> names{
        {"ctrl", "CTRL"},      {"shift", "SHIFT"},     {"alt", "ALT"},      {"meta", "LOGO"},
        {"space", "space"},    {"tab", "Tab"},         {"enter", "Return"}, {"pause", "Pause"},
        {"home", "Home"},      {"end", "End"},         {"arrowup", "Up"},   {"arrowdown", "Down"},
        {"arrowleft", "Left"}, {"arrowright", "Right"}};
    std::string wish;
    // Pieces are neither trimmed nor put in lower case here: "Ctrl" or " x" gives "".
    for (auto key : split(binding, '+')) {
        if (!wish.empty()) wish += '+';
        if (auto named = names.find(key); named != names.end())
            wish += named->second;
        else if (number_after("f", key, 1, 24))
            wish += "F" + std::string(key.substr(1));
        else if (key.size() == 1 && std::isalnum(static_cast<unsigned char>(key[0])))
            wish += key;
        else
            return "";
    }
    return wish;
}

// Other keys in `pressed` do not matter: Ctrl+F8 also presses F8.
bool is_pressed(const Hotkey& hotkey, const std::set<KeyCode>& pressed) {
    return std::ranges::all_of(hotkey.keys, [&](auto& codes) {
        return std::ranges::any_of(codes, [&](KeyCode code) { return pressed.contains(code); });
    });
}

bool is_part_of(const Hotkey& hotkey, const Hotkey& longer) {
    std::set<KeyCode> codes;
    for (auto& key : longer.keys) codes.insert(key.begin(), key.end());
    if (codes.contains(0x12)) codes.insert(0xa5);  // "alt" may be the right Alt key
    // The shorter hotkey must have fewer keys, so equal hotkeys are not part of each other.
    return hotkey.keys.size() < longer.keys.size() && is_pressed(hotkey, codes);
}

}  // namespace kq
