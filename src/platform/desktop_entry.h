#pragma once

#include <map>

#include "base/files.h"

namespace kq {

// Tells the desktop of this user about the program: its name, icons (PNG, by height) and start command, and
// the kinds of links that it opens. A choice that the user has made for a kind of link stays. Where the
// program is installed for all users, the system's entry tells it, and what stood in its way is removed.
Result<> register_program(const fs::path& program, const std::map<int, std::string>& icons);

// Whether the program starts with the argument "--autostart" when the user logs in.
bool starts_at_login();
Result<> set_start_at_login(bool start);

fs::path program_file();  // what the user starts

}  // namespace kq
