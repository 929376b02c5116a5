#pragma once

#include "session/registry.h"

namespace kq {

// Adds a tab in the state "connecting", with the mute flags that fit the others, and makes it the active one
// if there is none. It takes the microphone from the others, unless the user only listens there. Starting the
// connection is the caller's business, and so is publish_tabs afterwards.
std::shared_ptr<Tab> add_tab(TabRegistry& registry, std::string id, const std::string& address,
                             const std::string& nickname, bool has_other_tabs, bool only_listens = false);

// Takes the tab out of the list and ends all that works for it (Tab::scope), its connection too. When it was
// the active one, the last tab in the list takes its place.
void close_tab(TabRegistry& registry, const std::string& id);

// After tabs were opened, closed, activated or went away: the pages learn of it, and the microphone goes
// where it belongs now.
void publish_tabs(TabRegistry& registry);
Json connections_snapshot(const TabRegistry& registry);

}  // namespace kq
