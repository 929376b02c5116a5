#pragma once

#include <optional>

#include "session/session.h"

namespace kq {

// Tells the pages what has changed: "connection:on-state-changed", then the tree, then
// "connection:on-server-info-changed". Call it after every change to a session. The events leave when the
// running step of the task is done, so any number of calls in one step costs one publication. Where that
// takes long, the next one comes a moment later.
void publish_session_state(Tab& tab);

// All three at once and in full, changed or not: for a new state text, and for pages that know nothing yet.
void publish_whole_session(Tab& tab);

// publish_session_state, and the server learns the tab's mute flags.
void publish_tab_state(Tab& tab);

// For events that speak of what a waiting publication tells: brings the pages up to date first.
void finish_publication(Tab& tab);

// Empties what the end of a wire makes wrong: channels, clients, groups, who talks, the own ids.
void reset_session(Tab& tab);

// The channel tree as "connection:get-tree" answers it.
Json tree_json(Tab& tab);

// Once a second on a running connection: "onlineSince" moves on.
void emit_server_uptime(Tab& tab);
std::optional<std::int64_t> server_uptime_secs(const Tab& tab);
std::string duration_text(std::int64_t seconds);  // "1 Tag 2 Stunden 3 Minuten 4 Sekunden"

// Whether the user hears nothing on this server, as the server or the tab itself knows it.
bool own_client_muted_flag(const Session& session);

}  // namespace kq
