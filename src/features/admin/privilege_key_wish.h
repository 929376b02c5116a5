#pragma once

#include "session/registry.h"

namespace kq {

// Fresh servers ask whoever comes for a privilege key, so that somebody can run them. The pages hear of it
// once for each login, and never in a tab that was opened with a key.
void follow_privilege_key_wishes(TabRegistry& tabs);

}  // namespace kq
