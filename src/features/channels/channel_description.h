#pragma once

#include "features/windows/windows.h"

namespace kq {

// The window in which the user writes a channel's description. It only hands the text to the other pages, as
// a preview while he writes and once more when he is done; the page that asked for it tells the server.
void add_description_window(Router& router, Windows& windows);

}  // namespace kq
