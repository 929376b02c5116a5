#pragma once

#include <map>

#include "base/files.h"

namespace kq {

// Registers the program with this user's desktop: its name, icons (PNG, by height), start command, and the
// kinds of links that it opens. If the user has chosen another program for a kind of link, that choice stays.
// If the program is installed for all users, the system's entry is used, and the user's own one, which would
// hide it, is removed.
Result<> register_program(const fs::path& program, const std::map<int, std::string>& icons);

// Whether the program starts with the argument "--autostart" when the user logs in.
bool starts_at_login();
Result<> set_start_at_login(bool start);

fs::path program_file();  // the file that the user starts; may be an AppImage

}  // namespace kq
