#pragma once

#include "session/session.h"

namespace kq {

// Handles one command of the server: an event, a row of an answer, or an "error" line. It changes the tab's
// state, adds lines to the event log, and causes sounds and pokes. Then it calls the functions that features
// have added with `TabRegistry::follow`. The pages get the changes a little later, see
// `publish_session_state`.
void handle_notification(Tab& tab, const Command& command);

}  // namespace kq
