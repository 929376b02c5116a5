#pragma once

#include <string>

#include "desktop/desktop.h"
#include "features/pictures/painter.h"
#include "runtime/runtime.h"

namespace kq {

// Adds the request by which pages show a menu that the desktop draws. `sprite` is the text of the pages' file
// with the built-in icons.
void add_menu_requests(Router& router, Runtime& runtime, Desktop& desktop, Painter& painter,
                       std::string sprite);

}  // namespace kq
