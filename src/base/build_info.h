#pragma once

#include <cstdint>
#include <string_view>

namespace kq {

inline constexpr std::string_view product_name = "Talvori KQ";
inline constexpr const char* program_identifier = "com.talvori.kq";  // the program's name for the desktop
// the release channel from which updates come, unless the user has chosen another one
inline constexpr std::string_view build_channel = "beta";

// The build takes these values from the top CMakeLists.txt.
extern const std::string_view client_version;  // for example "4.3.4"
extern const std::int64_t build_timestamp;     // Unix milliseconds
extern const std::string_view build_services;  // URLs of outside services, as JSON, see services.h
extern const std::string_view update_service;  // "https://updates.example.org"; "" = none
extern const std::string_view update_key;      // updates must be signed with this key: Ed25519, Base64

}  // namespace kq
