#pragma once

#include <string>

#include "features/windows/windows.h"

namespace kq {

// Where a link of a page leads that is not ours: web pages into the program's own browser window, mail
// addresses to the mail program, everything else nowhere.
void follow_link(Windows& windows, std::string address);

// http, https and mail addresses and folders; nothing that the system might run.
void open_outside(Desktop& desktop, std::string_view address);

// The browser window: it has no way to the program. An address that it does not show is no error.
Task<> show_web_page(Windows& windows, std::string address);
void follow_browser_link(Windows& windows, std::string address);  // one that the page in it wants to leave by

}  // namespace kq
