#pragma once

#include "base/json.h"
#include "session/session.h"

namespace kq {

// What the info panel shows of a person; null if the session does not know them. `now` is in seconds since
// 1970. `badge_service` is the address of the service that has the pictures of badges.
Json client_view(const Session& session, std::int64_t clid, std::int64_t now,
                 const std::string& badge_service);

}  // namespace kq
