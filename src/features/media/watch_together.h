#pragma once

#include "protocol/command.h"
#include "runtime/http.h"
#include "session/session.h"

namespace kq {

// People in a channel watch the same video together: each page plays the video, and tells the others about
// play, pause and position. The server passes these messages to everybody in the channel, also to other voice
// clients.

// Returns the message without the members that are not allowed. Returns nullopt if an allowed member has a
// wrong value.
std::optional<Json> clean_watch_message(const Json& message);

Task<> send_watch_together(std::shared_ptr<Tab> tab, Json message);
// Handles a "notifyplugincmd" of the server. Ignores messages that are not about watching a video together.
void receive_watch_together(Tab& tab, const Command& news);

// Searches videos by title. `service` is the address of the video service. At most 20 results.
Task<Json> search_videos(Http http, std::string service, std::string query, std::string locale);

}  // namespace kq
