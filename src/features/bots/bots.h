#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Music bots: clients of the server that play the songs of a playlist to everybody in their channel. Pages
// name a bot by its client id, "u-17" or "17".
void add_bots(Router& router, TabRegistry& tabs);

}  // namespace kq
