#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

// Readers for the properties that servers tell. They differ in what they accept:
//
//                  missing        " 7"    "7 slots"
//     prop_text    ""             " 7"    "7 slots"
//     prop_i64     0              0       0
//     prop_int     0              7       0
//     prop_signed  0              7       0            the low 32 bits of larger numbers
//     integer_of   `fallback`     7       7
//     number_of    `fallback`     7       7            fractions, too
//     limit_of     "unlimited"    7       7            negative numbers are "unlimited", too
//
//     prop_flag    true for "1", "true" and "on"
//     is_set       true for "1", "true" and "yes"
//
// Another text is like a missing one, except for `prop_text`. For flags, upper and lower case are the same,
// and white space around the word does not matter.
std::string prop_text(const PropertyMap& map, std::string_view key);
std::int64_t prop_i64(const PropertyMap& map, std::string_view key);
std::int64_t prop_int(const PropertyMap& map, std::string_view key);
std::int32_t prop_signed(const PropertyMap& map, std::string_view key);
std::int64_t integer_of(const PropertyMap& map, std::string_view key, std::int64_t fallback = 0);
double number_of(const PropertyMap& map, std::string_view key, double fallback = 0);
Json limit_of(const PropertyMap& map, std::string_view key);
bool prop_flag(const PropertyMap& map, std::string_view key);
bool is_set(const PropertyMap& map, std::string_view key);

Json json_number(double value);  // whole numbers become integers; infinity and NaN become null

}  // namespace kq
