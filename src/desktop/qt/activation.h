#pragma once

#include <string>

namespace kq {

bool is_on_wayland();

// Whoever clicks a link starts the program once more, and the desktop gives that start the right to come to
// the front. It passes the right on: the next window of ours that asks for the focus uses it, and the busy
// sign ends.
void use_activation(const std::string& token);

// The user has clicked something of ours in the desktop's own windows, which gave no such right.
void expect_window();
// Whether he did so just now, so that a window of ours is to come to the front, however. True once.
bool is_window_expected();

// Whether the user sees a window's button flash. Not on Wayland, where no program can ask for that, and not
// while something fills the screen.
bool has_panel_in_sight();

}  // namespace kq
