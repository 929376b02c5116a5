#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Faces: everybody may give one picture of himself to a server, and the others see it.
void add_avatars(Router& router, TabRegistry& registry);

}  // namespace kq
