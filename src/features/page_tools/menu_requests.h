#pragma once

#include <string>

#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// Menus of the pages that the desktop draws. `sprite` is the text of the pages' file with the built-in icons.
void add_menu_requests(Router& router, Runtime& runtime, Desktop& desktop, std::string sprite);

}  // namespace kq
