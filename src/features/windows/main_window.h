#pragma once

#include "features/windows/windows.h"

namespace kq {

// Opens the main window, but hidden. Later `focus_main_window` or `show_main_unasked` shows it.
Task<> open_main_window(Windows& windows);
Task<> focus_main_window(Windows& windows);
// Shows the main window without a click of the user: it appears behind the active window, and does not take
// the keyboard focus. With `calls` it asks for attention in the taskbar.
void show_main_unasked(Windows& windows, bool calls);
void hide_main_window(Windows& windows);   // without a tray icon, the window is only minimised
Task<> fit_main_window(Windows& windows);  // keeps it large enough for its content

// Call this when another window has closed. If the main window is hidden, this shows it, because otherwise
// the program would have no visible window.
void show_main_if_hidden(Windows& windows);

}  // namespace kq
