#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Requests for those who run a server: bans, privilege keys, complaints, messages for people who are not
// online, query logins, the client database, temporary passwords, the server's log.
void add_admin_requests(Router& router, TabRegistry& tabs);

}  // namespace kq
