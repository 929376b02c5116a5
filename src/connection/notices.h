#pragma once

#include <string>

#include "session/session.h"

namespace kq {

// What the user is told about the course of a connection: state, event log, and the notice that the pages
// show when a wire ends ("connection:on-disconnect-notice").

// A tab that ends in "error" or "disconnected" falls silent: nobody on it is heard or marked as talking.
void set_tab_state(Tab& tab, TabState state, Error error = {});

// Ends the tab's connection for good: forgets what was on the server, sets the state, and decides which tab
// has the microphone now.
void finish_disconnect(Tab& tab, TabState state, Error error = {});

// The server has removed the user: a kick, a ban, or the server itself has stopped. True if the program may
// connect again.
bool report_removal(Tab& tab, const Session::LeaveReason& reason);
// A connection that worked has failed.
void report_lost_wire(Tab& tab, const Error& failure, bool reconnecting);
void report_failed_attempt(Tab& tab, const Error& failure);
// A server with another key answers at the address of a known one. The pages ask the user what to do.
void report_strange_server(Tab& tab, const Error& failure, std::string_view key);
void report_reconnecting_given_up(Tab& tab);

}  // namespace kq
