#pragma once

#include "features/windows/windows.h"

namespace kq {

// The window in which the user writes a channel's description. It only sends the text to other pages: as a
// preview while the user types, and once more when they are done. The page that has opened the window then
// sends the text to the server.
void add_description_window(Router& router, Windows& windows);

}  // namespace kq
