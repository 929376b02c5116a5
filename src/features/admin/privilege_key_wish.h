#pragma once

#include "session/registry.h"

namespace kq {

// A new server has no administrator yet, so it asks everybody who connects for a privilege key. This function
// reports that to the pages, once for each login, and the pages ask the user for the key. Tabs that were
// opened with a key are left out.
void follow_privilege_key_wishes(TabRegistry& tabs);

}  // namespace kq
