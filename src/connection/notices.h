#pragma once

#include <string>

#include "session/session.h"

namespace kq {

// Tells the user what happens to a connection: its state, lines in the event log, and a notice on the pages
// when it ends ("connection:on-disconnect-notice").

// If the state becomes "error" or "disconnected", the user hears nobody on this tab any more, and nobody is
// marked as talking.
void set_tab_state(Tab& tab, TabState state, Error error = {});

// Call this when a tab's connection has ended for good. Deletes what the tab knows about the server, and
// shows the new state and the error. The tab on which the user talked before may get the microphone back.
void finish_disconnect(Tab& tab, TabState state, Error error = {});

// Call this if the server has removed the user by a kick or a ban, or has stopped. Returns true if the
// program may connect again.
bool report_removal(Tab& tab, const Session::LeaveReason& reason);
// Tells the user that a working connection was lost. `reconnecting` = the program tries to connect again.
void report_lost_wire(Tab& tab, const Error& failure, bool reconnecting);
void report_failed_attempt(Tab& tab, const Error& failure);
// Call this if a known address now belongs to a server with another key. The pages then ask the user what to
// do.
void report_changed_key(Tab& tab, const Error& failure, std::string_view key);
void report_reconnecting_given_up(Tab& tab);

}  // namespace kq
