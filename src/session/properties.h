#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

// Readers for what servers tell about themselves in many different forms. The number at the beginning of a
// text counts ("64 slots" is 64). If there is none, or the property is missing, the result is `fallback`.
std::int64_t integer_of(const PropertyMap& map, std::string_view key, std::int64_t fallback = 0);
double number_of(const PropertyMap& map, std::string_view key, double fallback = 0);
bool is_set(const PropertyMap& map, std::string_view key);  // "1", "true", "yes"

Json json_number(double value);  // whole numbers as integers; null = infinite or not a number
Json limit_of(const PropertyMap& map, std::string_view key);  // an integer, or "unlimited"

}  // namespace kq
