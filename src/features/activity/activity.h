#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ipc/router.h"
#include "platform/desktop_windows.h"
#include "runtime/http.h"
#include "session/registry.h"

namespace kq {

// Shows the other people on the user's servers which game the user plays or which music they hear, and shows
// the user what the other people play and hear. The user can switch the sharing off. `read_windows` is called
// on the thread pool, and only while something is shared. `games` is the base URL of a service that knows the
// programs of games. Without it, the program only knows a built-in list.
void add_activity(Router& router, TabRegistry& tabs, Http http, std::string games,
                  std::function<std::vector<DesktopWindow>()> read_windows);

}  // namespace kq
