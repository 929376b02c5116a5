#pragma once

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Pictures in a channel's conversation. They are stored among the channel's files, and the messages name
// them.
void add_chat_pictures(Router& router, TabRegistry& registry, Painter& painter);

}  // namespace kq
