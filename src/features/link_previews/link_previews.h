#pragma once

#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

// What a linked page says about itself, for the card below a message. Links come from strangers: only pages
// on the internet are read, never ones of the user's own network or computer, and no more than their
// beginning.
void add_link_previews(Router& router, Runtime& runtime, Http http);

}  // namespace kq
