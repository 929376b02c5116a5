#pragma once

#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

// The servers that everybody may visit, as an outside service lists them. `service` is its base address; "" =
// there is none.
void add_server_list(Router& router, Http http, std::string service);

}  // namespace kq
