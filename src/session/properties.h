#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

// Readers for what servers say about themselves, in the many ways in which they say it. The part of a text
// that reads as a number counts ("64 slots" is 64); without one, or without the property, it is the fallback.
std::int64_t integer_of(const PropertyMap& map, std::string_view key, std::int64_t fallback = 0);
double number_of(const PropertyMap& map, std::string_view key, double fallback = 0);
bool is_set(const PropertyMap& map, std::string_view key);  // "1", "true", "yes"

Json json_number(double value);  // whole numbers as integers; null when it is none
Json limit_of(const PropertyMap& map, std::string_view key);  // an integer, or "unlimited"

}  // namespace kq
