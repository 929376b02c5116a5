#pragma once

#include "features/windows/windows.h"
#include "runtime/http.h"

namespace kq {

// The requests "theme:...". Whatever may have changed the look is followed by the event
// "theme:on-active-changed", before the answer. A theme that stops a window gives way to our own look.
void add_themes(Router& router, Windows& windows, Http http);

}  // namespace kq
