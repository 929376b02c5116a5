#pragma once

#include <string>

namespace kq {

bool is_on_wayland();

// If the user clicks a link, the desktop starts the program again, with an activation token: the right to
// come to the front. The new process passes the token on to this one. The next window that requests the focus
// uses the token, and the desktop no longer shows that the program is starting.
void use_activation(const std::string& token);

// Call this if the user has clicked something of this program outside its windows, like a notification, and
// the desktop has sent no activation token.
void expect_window();
// Whether `expect_window` was called within the last seconds. If so, the next window must come to the front,
// even if the desktop ignores its request for the focus. Returns true only once for each call of
// `expect_window`.
bool take_expected_window();

// Whether the user can see it if a window's button flashes in the taskbar. False on Wayland, where programs
// cannot request that, and while a window covers the whole screen.
bool has_panel_in_sight();

}  // namespace kq
