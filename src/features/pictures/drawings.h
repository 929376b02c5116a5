#pragma once

#include <string>

namespace kq {

// A drawing (SVG) of others that a page can show without harm. One that repeats parts of itself, or has
// filters and masks, can take all time and memory with a few kilobytes: so it has no filters, may refer to
// nothing of its own but colour gradients, and what is in it has limits, pictures as elsewhere.
bool is_plain_drawing(const std::string& svg);

}  // namespace kq
