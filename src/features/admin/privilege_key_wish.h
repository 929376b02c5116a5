#pragma once

#include "session/registry.h"

namespace kq {

// A new server asks everybody who connects for a privilege key, so that somebody can run it. Pages are told
// once for each login, and never in a tab that was opened with a key.
void follow_privilege_key_wishes(TabRegistry& tabs);

}  // namespace kq
