#pragma once

#include "features/windows/windows.h"

namespace kq {

// The channel tree in its own window, beside the main window. The settings remember whether it is open.
void add_channel_tree_window(Router& router, Windows& windows);

Task<> open_channel_tree_window(Windows& windows, bool takes_focus = true);
void close_channel_tree_window(Windows& windows);  // the tree goes back into the main window

}  // namespace kq
