#pragma once

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Pictures in the conversations of channels. A picture is stored as a file of the channel, and the message
// contains only the path of this file.
void add_chat_pictures(Router& router, TabRegistry& registry, Painter& painter);

}  // namespace kq
