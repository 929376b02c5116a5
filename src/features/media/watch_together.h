#pragma once

#include "protocol/command.h"
#include "runtime/http.h"
#include "session/session.h"

namespace kq {

// People of a channel watch the same video: their pages play it and tell each other what they do. These
// messages go through the server to everybody's client, also to other people's programs.

// What is allowed in a message and nothing else; none when something in it is wrong.
std::optional<Json> clean_watch_message(const Json& message);

Task<> send_watch_together(std::shared_ptr<Tab> tab, Json message);
void receive_watch_together(Tab& tab, const Command& news);  // from any "notifyplugincmd"

// Videos by their titles; `service` is where the search lies. At most 20.
Task<Json> search_videos(Http http, std::string service, std::string query, std::string locale);

}  // namespace kq
