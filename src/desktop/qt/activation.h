#pragma once

#include <string>

namespace kq {

bool is_on_wayland();

// When the user clicks a link, the program is started once more, and the desktop gives that start an
// activation token: the right to come to the front. It passes the token on to this process. The next window
// that asks for the focus uses it, and the desktop's busy sign ends.
void use_activation(const std::string& token);

// Call this when the user has clicked something of this program outside its windows, and the desktop gave no
// activation token.
void expect_window();
// Whether `expect_window` was called just now, so that the next window has to come to the front by any means.
// True only once.
bool is_window_expected();

// Whether the user can see a window's button flash in the taskbar. Not on Wayland, where no program can ask
// for that, and not while something fills the screen.
bool has_panel_in_sight();

}  // namespace kq
