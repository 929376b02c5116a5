#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ipc/router.h"
#include "platform/desktop_windows.h"
#include "runtime/http.h"
#include "session/registry.h"

namespace kq {

// The others on his servers see what the user plays or hears, until he switches that off, and he sees it of
// them. `read_windows` is called on the pool, and only while something is shared. `games` is the service that
// knows the programs of games; without one those that every installation knows have to do.
void add_activity(Router& router, TabRegistry& tabs, Http http, std::string games,
                  std::function<std::vector<DesktopWindow>()> read_windows);

}  // namespace kq
