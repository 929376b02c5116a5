#pragma once

#include "features/info/info.h"

namespace kq {

// Making, editing, moving, subscribing and deleting them.
void add_channel_requests(Router& router, const Info& info);

// One command on the server that the request is about.
Task<Json> run_tab_command(TabRegistry& registry, const IpcRequest& request, std::string command,
                           Parameters params);

}  // namespace kq
