#pragma once

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Pictures in the conversation of a channel: they lie among its files, and a message names them.
void add_chat_pictures(Router& router, TabRegistry& registry, Painter& painter);

}  // namespace kq
