#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/task.h"

namespace kq {

struct Program;

// The program among the user's other programs: how it starts, is called again and ends.

// Opens the windows. Started at login it may stay in the tray.
Task<> open_windows(Program& program, std::vector<std::string> arguments);
// What a start hands over when the program runs already: with the right that the desktop has given it to come
// to the front.
std::vector<std::string> with_activation(std::vector<std::string> arguments);
// A start after an update has an argument that begins so. The reason why nothing was installed follows, if
// any.
constexpr std::string_view update_end = "--update-end=";
// A second start hands over to this one; not when it is about to end.
bool start_again(Program& program, const std::vector<std::string>& arguments);
// Gives the program its place in the desktop's menu, and leads connect links to it.
Task<> register_with_desktop(Program& program);

}  // namespace kq
