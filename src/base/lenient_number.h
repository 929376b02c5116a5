#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace kq {

// A number, or a text that holds one and nothing else but blanks around it: "1.5e3".
std::optional<double> lenient_number_at(const Json& object, std::string_view key);

}  // namespace kq
