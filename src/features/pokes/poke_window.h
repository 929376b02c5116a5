#pragma once

#include "features/windows/windows.h"

namespace kq {

// The window that lists received pokes. Closing it only hides it, so that the next poke shows at once.
void add_poke_window(Router& router, Windows& windows);

}  // namespace kq
