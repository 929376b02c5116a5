#pragma once

#include <map>

#include "base/files.h"

namespace kq {

// Registers the program with this user's desktop: its name, its icons (PNG, by height), its start command,
// and the kinds of links that it opens. If the user has chosen another program for a kind of link, nothing
// changes for that kind. If the program is installed for all users, only the system's entry is used, and the
// user's own entry is removed.
Result<> register_program(const fs::path& program, const std::map<int, std::string>& icons);

// Whether the program starts with the argument "--autostart" when the user logs in.
bool starts_at_login();
Result<> set_start_at_login(bool start);

fs::path program_file();  // the file with which the user starts the program; may be an AppImage

}  // namespace kq
