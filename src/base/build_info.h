#pragma once

#include <cstdint>
#include <string_view>

namespace kq {

inline constexpr std::string_view product_name = "Talvori KQ";
inline constexpr const char* program_identifier = "com.talvori.kq";  // its name among desktop programs
inline constexpr std::string_view client_version = "4.3.4";
inline constexpr std::int64_t build_timestamp = 1796577031946;  // Unix milliseconds
inline constexpr std::string_view build_channel = "beta";       // of updates, unless the user chooses another

}  // namespace kq
