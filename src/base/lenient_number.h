#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace kq {

// Reads a text that contains only a number and perhaps spaces around it: "1.5e3", "+5", "007".
std::optional<double> parse_number(std::string_view text);
// Returns the member `key` of `object` as a number. The member can also be a text that `parse_number`
// accepts.
std::optional<double> lenient_number_at(const Json& object, std::string_view key);

}  // namespace kq
