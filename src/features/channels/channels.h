#pragma once

#include "features/info/info.h"

namespace kq {

// Requests to create, edit, move, delete and subscribe to channels.
void add_channel_requests(Router& router, const Info& info);

// Sends one command to the server of the tab that the request is about.
Task<Json> run_tab_command(TabRegistry& registry, const IpcRequest& request, std::string command,
                           Parameters params);

}  // namespace kq
