#pragma once

#include "features/windows/windows.h"
#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// The icons that servers give to themselves, their channels, groups and people: pages ask for them by number,
// and may add to those that the server keeps.
void add_icons(Router& router, Windows& windows, TabRegistry& registry);

}  // namespace kq
