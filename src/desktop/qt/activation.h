#pragma once

#include <string>

namespace kq {

// Whoever clicks a link starts the program once more, and the desktop gives that start the right to come to
// the front. It passes the right on: the next window of ours that asks for the focus uses it, and the busy
// sign ends.
void use_activation(const std::string& token);

// Whether the user sees a window's button flash. Not on Wayland, where no program can ask for that, and not
// while something fills the screen.
bool has_panel_in_sight();

}  // namespace kq
