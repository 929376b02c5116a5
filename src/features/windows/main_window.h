#pragma once

#include "features/windows/windows.h"

namespace kq {

Task<> open_main_window(Windows& windows);  // hidden, until somebody brings it to the front
Task<> focus_main_window(Windows& windows);
// When the user has not asked for it: he writes on where he is, and it comes up behind that.
void show_main_unasked(Windows& windows, bool calls);
void hide_main_window(Windows& windows);   // only minimises it when no tray icon could bring it back
Task<> fit_main_window(Windows& windows);  // keeps it large enough for its content

// For a window that was closed while the main window hides: nothing of the program would be left to see.
void show_main_if_hidden(Windows& windows);

}  // namespace kq
