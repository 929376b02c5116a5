#pragma once

#include "features/windows/windows.h"

namespace kq {

// The channel tree in a window of its own, beside the main window. Whether it is there outlives the program.
void add_channel_tree_window(Router& router, Windows& windows);

Task<> open_channel_tree_window(Windows& windows, bool takes_focus = true);
void close_channel_tree_window(Windows& windows);  // the tree goes back into the main window

}  // namespace kq
