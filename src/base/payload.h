#pragma once

#include "base/json.h"

namespace kq {

// More readers for what pages send.

std::string trimmed_text_at(const Json& object, std::string_view key);  // without white space on both ends
std::vector<std::string> texts_at(const Json& object, std::string_view key);  // the texts of a list, in order

// Generous: fractions are cut off, what is too large becomes the largest value, and a text with a decimal
// number will do.
std::optional<std::int64_t> lenient_integer_at(const Json& object, std::string_view key);

}  // namespace kq
