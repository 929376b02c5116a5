#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/keyboard.h"

namespace kq {

// The keyboard mapping of the X server. It has a row of symbols for each key. Columns 0 and 1 are the first
// layout, without and with Shift. Columns 2 and 3 are the second layout. AltGr and further layouts follow.
struct KeyTable {
    std::uint8_t first_key;  // the key code of the first row
    std::size_t columns;
    std::vector<std::uint32_t> symbols;
};

// Returns the X key codes of the keys that type this key's character. Searches first without Shift, in the
// current layout and then in the others, then with Shift, and last with AltGr. It stops at the first match.
// `layout` counts from 0.
std::vector<std::uint32_t> keys_for(KeyCode code, const KeyTable& table, std::size_t layout);

}  // namespace kq
