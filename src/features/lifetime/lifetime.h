#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/task.h"

namespace kq {

struct Program;

// How the program starts, what a second start does, and how the program ends.

// Opens the program's windows at its start. If the desktop has started the program at login, it may show only
// the tray icon.
Task<> open_windows(Program& program, std::vector<std::string> arguments);
// Adds the desktop's activation token to the arguments that a second start hands over to the running program.
// The token allows a window to come to the front.
std::vector<std::string> with_activation(std::vector<std::string> arguments);
// After an update, the program is started with an argument that begins with this text. If the update was not
// installed, the reason follows in the same argument.
constexpr std::string_view update_end = "--update-end=";
// Handles a second start, which has handed its arguments over to this process. Returns false if this process
// is about to end.
bool handle_second_start(Program& program, const std::vector<std::string>& arguments);
// Adds the program to the desktop's menu, and registers it for connect links.
Task<> register_with_desktop(Program& program);

}  // namespace kq
