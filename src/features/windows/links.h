#pragma once

#include <string>

#include "features/windows/windows.h"

namespace kq {

// Where links lead: to the user's own browser, mail program or file manager, or into the preview, a browser
// window that has no way to the program.
void add_links(Router& router, Windows& windows);

// A link by which the page in the preview wants to leave.
void follow_preview_link(Windows& windows, const std::string& address);

// Has the system open an address, for "app:open-external" and others. Only http, https and mail addresses and
// folders, nothing that the system might run: false for all else.
bool open_outside(Runtime& runtime, Desktop& desktop, std::string_view address);

}  // namespace kq
