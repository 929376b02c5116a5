#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Returns the tab for a page's request: the tab that the request names, or else the active tab. Returns null
// if there is none, or if the named tab has been closed.
std::shared_ptr<Tab> find_current_tab(const TabRegistry& registry, const IpcRequest& request);
// Like `find_current_tab`, but returns the error "failure.noServer" if there is no tab.
Result<std::shared_ptr<Tab>> current_tab(const TabRegistry& registry, const IpcRequest& request);
// Like `current_tab`, but also returns "failure.noServer" if the tab is not logged in.
Result<std::shared_ptr<Tab>> connected_tab(const TabRegistry& registry, const IpcRequest& request);

// Sends a command to the server for a page's request. After a success, the page gets null.
Task<Json> carry_out(TabRegistry& registry, IpcRequest& request, std::string command, Parameters params);

// Changes a group's property in the tab's data at once, before the server reports the change. Returns false
// if the group does not exist or already has this value.
bool update_group_property(Tab& tab, bool channel_group, std::int64_t group_id, const std::string& key,
                           std::int64_t value);

std::int64_t own_client_database_id(const Session& session);  // 0 = the user's client is not in the list yet

}  // namespace kq
