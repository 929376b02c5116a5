#pragma once

namespace kq {

// Whether the user's session is ending. Some desktops then close each window as if the user had clicked
// "close". Waits up to a second for the desktop's answer.
bool is_session_ending();

// Whether the desktop is GNOME itself. Desktops that are made from GNOME may differ, for example in their
// task bar.
bool is_gnome();

}  // namespace kq
