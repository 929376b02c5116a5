#pragma once

#include "session/registry.h"

namespace kq {

// Adds a tab in the state "connecting", with mute flags that fit the other tabs, and makes it the active one
// if there is none. The new tab takes the microphone from the others, unless the user only listens there. The
// caller then starts the connection and calls `publish_tabs`.
std::shared_ptr<Tab> add_tab(TabRegistry& registry, std::string id, const std::string& address,
                             const std::string& nickname, bool has_other_tabs, bool only_listens = false);

// Removes the tab from the list, and ends its connection and all other work for it (`Tab::scope`). If it was
// the active tab, the last one in the list becomes active.
void close_tab(TabRegistry& registry, const std::string& id);

// Call this after tabs were opened, closed, activated or set to away: it tells the pages, and gives the
// microphone to the tab that should have it now.
void publish_tabs(TabRegistry& registry);
Json connections_snapshot(const TabRegistry& registry);

}  // namespace kq
