#pragma once

#include "features/plugins/plugins.h"
#include "session/registry.h"

namespace kq {

// Serves calls about the servers that the user is on, like "connection.list". A plugin can move and rename
// only the user, nobody else.
void serve_connection_calls(Plugins& plugins, TabRegistry& tabs);
Task<Json> call_connection(TabRegistry& tabs, std::string op, Json arguments);

// The tab that a plugin's call names as "connectionId", by the tab's id, address or label. Without
// "connectionId" it is the active tab.
Result<std::shared_ptr<Tab>> tab_of_call(const TabRegistry& tabs, const Json& arguments);

}  // namespace kq
