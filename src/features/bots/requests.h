/*
 * Declares the type of the tables that map request names to handlers, the tables of the bot
 * features, and two helpers for the handlers.
 */
#pragma once

#include <string>
#include <unordered_map>

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

using BotRequests = std::unordered_map<std::string, Task<Json> (*)(TabRegistry& tabs, IpcRequest& request)>;
// A const at namespace scope is local to its source file unless declared extern first, so the
// defining files must include this header.
extern const BotRequests player_requests, settings_requests, playlist_requests, playlist_permission_requests;

// The "playlistId" of a request.
Result<std::int64_t> playlist_id_of_payload(const Json& payload);

void log_bot_line(Tab& tab, const std::string& key, const std::string& name = "");

}  // namespace kq
