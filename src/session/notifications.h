#pragma once

#include "session/session.h"

namespace kq {

// Handles one command of the server. It changes the tab's state, adds lines to the event log, and causes
// sounds and pokes. Then it calls the features that follow this command (`TabRegistry::follow`). All commands
// of the server are handled here, also "error" lines and rows of answers. The pages get the changes at the
// end of the connection task's current step.
void handle_notification(Tab& tab, const Command& command);

}  // namespace kq
