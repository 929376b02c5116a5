#pragma once

#include <string>

namespace kq {

bool is_on_wayland();

// If the user clicks a link, the desktop starts the program again, with an activation token: the right to
// come to the front. The new process passes the token on to this one. The next window that requests the focus
// uses the token, and the desktop no longer shows that the program is starting.
void use_activation(const std::string& token);

// Call this if the user has clicked something of this program outside its windows, like a notification, and
// the desktop has sent no activation token. If a window requests the focus within the next seconds, it then
// comes to the front.
void expect_window();
// Returns true once after each call of `expect_window`, if that call was at most a few seconds ago. The
// caller must then bring its window to the front, even if the desktop ignores the window's request for the
// focus.
bool take_expected_window();

// Whether the user would see a flashing button in the taskbar. False on Wayland, where programs cannot make a
// button flash, and while a window covers the whole screen.
bool has_panel_in_sight();

}  // namespace kq
