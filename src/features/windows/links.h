#pragma once

#include <string>

#include "features/windows/windows.h"

namespace kq {

// Opens links in the user's browser, mail program or file manager, or in the preview. The preview is a window
// of this program that shows web sites. Its pages cannot send requests to the program.
void add_links(Router& router, Windows& windows);

// Handles a link that the page in the preview has followed.
void follow_preview_link(Windows& windows, const std::string& address);

// Opens an address with the system's default program, for "app:open-external" and others. Only http, https
// and mail addresses and folders are allowed, nothing that the system might run. Returns false for everything
// else.
bool open_outside(Runtime& runtime, Desktop& desktop, std::string_view address);

}  // namespace kq
