#pragma once

#include <cstdint>
#include <string_view>

namespace kq {

inline constexpr std::string_view product_name = "Talvori KQ";
inline constexpr const char* program_identifier = "com.talvori.kq";  // its name among desktop programs
inline constexpr std::string_view build_channel = "beta";  // of updates, unless the user chooses another

// These stand in the CMakeLists.txt at the top.
extern const std::string_view client_version;  // "4.3.4"
extern const std::int64_t build_timestamp;     // Unix milliseconds
extern const std::string_view build_services;  // as the member "services" of the settings
extern const std::string_view update_service;  // "https://updates.example.org", or "" when nobody offers any
extern const std::string_view update_key;      // of whoever signs them: Ed25519 in Base64

}  // namespace kq
