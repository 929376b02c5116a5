#pragma once

#include "session/session.h"

namespace kq {

// Applies one entry of what the server sends to the tab: its state, its event log, sounds and pokes.
// Then come the features that follow it (TabRegistry::follow). Every command goes through here, "error" and
// answer rows too. What changed reaches the pages once the connection task's step is done.
void handle_notification(Tab& tab, const Command& command);

}  // namespace kq
