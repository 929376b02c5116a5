#pragma once

#include "features/windows/windows.h"

namespace kq {

// The channel tree in a window of its own, beside the main window. Whether it is there outlives the program.

Task<> open_channel_tree_window(Windows& windows);
void close_channel_tree_window(Windows& windows);  // the tree goes back into the main window

// Remembers it and tells the main window's page.
void set_channel_tree_popped_out(Windows& windows, bool popped_out);

}  // namespace kq
