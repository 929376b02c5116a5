#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/keyboard.h"

namespace kq {

// The keyboard mapping as X describes it, with a row of symbols for each key. Columns 0 and 2 have what the
// key types without Shift on the first and the second layout, columns 1 and 3 what it types with Shift. AltGr
// and further layouts follow.
struct KeyTable {
    std::uint8_t first_key;  // the key code of the first row
    std::size_t columns;
    std::vector<std::uint32_t> symbols;
};

// Finds the X key codes that type the character of this key. Searches first without Shift, on the layout in
// use and then on the others, then with Shift, and at last with AltGr. The first of these places with a match
// counts. `layout` counts from 0.
std::vector<std::uint32_t> keys_for(KeyCode code, const KeyTable& table, std::size_t layout);

}  // namespace kq
