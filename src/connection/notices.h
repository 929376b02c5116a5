#pragma once

#include <string>

#include "session/session.h"

namespace kq {

// What the user is told about the course of a connection: state, event log, and the notice that the pages
// show when a wire ends ("connection:on-disconnect-notice").

// A tab that ends in "error" or "disconnected" falls silent: nobody on it is heard or marked as talking.
void set_tab_state(Tab& tab, TabState state, Error error = {});

// The end for good: forgets what was on the server, sets the state and gives the microphone to another tab.
void finish_disconnect(Tab& tab, TabState state, Error error = {});

// The server has removed us: a kick, a ban, its own end. True when we may come back.
bool report_removal(Tab& tab, const Session::LeaveReason& reason);
// A wire that worked has failed.
void report_lost_wire(Tab& tab, const Error& failure, bool reconnecting);
void report_failed_attempt(Tab& tab, const Error& failure);
// Somebody answers at the server's address who has another key. The pages ask the user what to do.
void report_strange_server(Tab& tab, const Error& failure, std::string_view key);
void report_reconnecting_given_up(Tab& tab);

}  // namespace kq
