#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/keyboard.h"

namespace kq {

// What the keys type as X tells it, a row of symbols for each key. Columns 0 and 2 are what it types alone on
// the first and on the second layout, 1 and 3 the same with Shift. AltGr and further layouts follow.
struct KeyTable {
    std::uint8_t first_key;  // its key code
    std::size_t columns;
    std::vector<std::uint32_t> symbols;
};

// The key codes that count as this key: those that have its character in the first place where any has it.
// That is alone on the layout in use, then on the others, with Shift, and at last with AltGr. 0 is the first
// layout.
std::vector<std::uint32_t> keys_for(KeyCode code, const KeyTable& table, std::size_t layout);

}  // namespace kq
