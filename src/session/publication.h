#pragma once

#include <optional>

#include "session/session.h"

namespace kq {

// Sends changes to the pages: first "connection:on-state-changed", then the tree, then
// "connection:on-server-info-changed". Call this after each change of a session. The events are sent at the
// end of the task's current step, so several calls in one step cause only one publication. If publications
// take long, the next one is delayed a little.
void publish_session_state(Tab& tab);

// Immediately sends the session's state, the whole channel tree and the server's data to the pages, even if
// nothing has changed. Use this after a change of the tab's state, and for pages that have no data yet.
void publish_whole_session(Tab& tab);

// Calls `publish_session_state`, and tells the server whether the user is muted.
void publish_tab_state(Tab& tab);

// Sends pending changes at once. Call this before an event that refers to something that the pages may not
// know yet.
void finish_publication(Tab& tab);

// Call this after the end of a connection. Deletes all data that are no longer true: channels, clients,
// groups, who is talking, and the user's own ids.
void reset_session(Tab& tab);

// Returns the channel tree for the request "connection:get-tree".
Json tree_json(Tab& tab);

// Sends a new "onlineSince" to the pages. Called once a second while the tab is connected.
void emit_server_uptime(Tab& tab);
std::optional<std::int64_t> server_uptime_secs(const Tab& tab);
std::string duration_text(std::int64_t seconds);  // "1 Tag 2 Stunden 3 Minuten 4 Sekunden"

// Whether the user's sound is off on this server. True if the tab or the server says so.
bool own_client_muted_flag(const Session& session);

}  // namespace kq
