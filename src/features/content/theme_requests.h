#pragma once

#include "desktop/desktop.h"
#include "features/content/themes.h"
#include "runtime/http.h"

namespace kq {

// The requests "theme:...". Whatever may have changed the look is followed by the event
// "theme:on-active-changed", before the answer.
void add_themes(Router& router, Runtime& runtime, Desktop& desktop, Events& events, Http http, fs::path data);

}  // namespace kq
