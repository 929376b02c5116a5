#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace kq {

// A text that holds a number and nothing else but blanks around it: "1.5e3", "+5", "007".
std::optional<double> parse_number(std::string_view text);
// The member as a number. It may be a number, or a text that `parse_number` understands.
std::optional<double> lenient_number_at(const Json& object, std::string_view key);

}  // namespace kq
