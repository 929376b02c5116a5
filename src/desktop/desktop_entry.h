#pragma once

#include "base/files.h"

namespace kq {

inline constexpr const char* program_identifier = "com.talvori.kq";

// Tells the desktop of this user about the program: its name, icon and start command, and that it opens the
// given kinds of links ("tkqserver"). A choice that the user has made for a kind of link stays.
Result<> register_program(const fs::path& program, const std::string& icon_png,
                          const std::vector<std::string>& link_schemes);

}  // namespace kq
