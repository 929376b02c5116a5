#pragma once

#include "session/session.h"

namespace kq {

// Applies one command of the server to the tab: to its state and its event log, with sounds and pokes. Then
// the features that follow this command are called (`TabRegistry::follow`). Every command of the server goes
// through here, "error" lines and rows of answers, too. The pages get the changes when the current step of
// the connection task is done.
void handle_notification(Tab& tab, const Command& command);

}  // namespace kq
