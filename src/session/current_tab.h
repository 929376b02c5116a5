#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// The tab that a page's request is about: the one that the request names, else the active one. Null if there
// is none. If the named tab has been closed, the request never goes to another one.
std::shared_ptr<Tab> find_current_tab(const TabRegistry& registry, const IpcRequest& request);
// Like `find_current_tab`, but if there is no tab, it gives the error "failure.noServer".
Result<std::shared_ptr<Tab>> current_tab(const TabRegistry& registry, const IpcRequest& request);
// Like `current_tab`, but also gives the error "failure.noServer" if the tab is not logged in.
Result<std::shared_ptr<Tab>> connected_tab(const TabRegistry& registry, const IpcRequest& request);

// Sends a command to the server for a page's request. If the server has carried it out, the page gets null.
Task<Json> carry_out(TabRegistry& registry, IpcRequest& request, std::string command, Parameters params);

// Changes one property of a group at once, before the server reports the change. False if the group already
// has this value or does not exist.
bool update_group_property(Tab& tab, bool channel_group, std::int64_t group_id, const std::string& key,
                           std::int64_t value);

std::int64_t own_client_database_id(const Session& session);  // 0 while the own client is not in the list

}  // namespace kq
