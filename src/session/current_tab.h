#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// The tab that a page's request is about: the one it names, else the active one. Null when there is none; a
// request that names a tab which is gone never reaches another.
std::shared_ptr<Tab> find_current_tab(const TabRegistry& registry, const IpcRequest& request);
// The same as a result; without one it is "failure.noServer".
Result<std::shared_ptr<Tab>> current_tab(const TabRegistry& registry, const IpcRequest& request);
// The same error while the tab is not logged in.
Result<std::shared_ptr<Tab>> connected_tab(const TabRegistry& registry, const IpcRequest& request);

// Has the server carry out a command, and answers the page with null.
Task<Json> carry_out(TabRegistry& registry, IpcRequest& request, std::string command, Parameters params);

// Changes one property of a group as the server will report it anyway. False when it has that value already
// or there is no such group.
bool update_group_property(Tab& tab, bool channel_group, std::int64_t group_id, const std::string& key,
                           std::int64_t value);

std::int64_t own_client_database_id(const Session& session);  // 0 while the own client is not in the list

}  // namespace kq
