#pragma once

#include <optional>

#include "session/session.h"

namespace kq {

// Tells the pages what has changed: "connection:on-state-changed", then the tree, then
// "connection:on-server-info-changed". Call it after every change to a session. The events leave when the
// running step of the task is done, so any number of calls in one step costs one publication. Where that
// takes long, the next one comes a moment later.
void publish_session_state(Tab& tab);

// Sends all three events at once and in full, whether changed or not: for a new state text, and for pages
// that know nothing yet.
void publish_whole_session(Tab& tab);

// Calls `publish_session_state`, and tells the server the tab's mute flags.
void publish_tab_state(Tab& tab);

// Publishes at once if a publication is due. Call it before an event that refers to something that the pages
// do not know yet.
void finish_publication(Tab& tab);

// Clears what is no longer true after the end of a connection: channels, clients, groups, who talks, the own
// ids.
void reset_session(Tab& tab);

// The channel tree as "connection:get-tree" answers it.
Json tree_json(Tab& tab);

// Sends a new "onlineSince" to the pages. Called once a second while the tab is connected.
void emit_server_uptime(Tab& tab);
std::optional<std::int64_t> server_uptime_secs(const Tab& tab);
std::string duration_text(std::int64_t seconds);  // "1 Tag 2 Stunden 3 Minuten 4 Sekunden"

// Whether the user's sound is off on this server, according to the tab or to the server.
bool own_client_muted_flag(const Session& session);

}  // namespace kq
