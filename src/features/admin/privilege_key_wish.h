#pragma once

#include "session/registry.h"

namespace kq {

// A new server asks everybody who connects for a privilege key, because it has no administrator yet. This
// tells the pages once for each login. It tells them nothing in a tab that was opened with a key.
void follow_privilege_key_wishes(TabRegistry& tabs);

}  // namespace kq
