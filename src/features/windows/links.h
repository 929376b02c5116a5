#pragma once

#include <string>

#include "features/windows/windows.h"

namespace kq {

// Where links lead that are not ours: web pages into the program's own browser window, mail addresses to the
// mail program, everything else nowhere. The browser window has no way to the program.
void add_links(Router& router, Windows& windows);

// http, https and mail addresses and folders; nothing that the system might run.
void open_outside(Desktop& desktop, std::string_view address);

}  // namespace kq
