#pragma once

#include "base/json.h"
#include "session/session.h"

namespace kq {

// What the info panel shows of a person; null when the session does not know him. `now` in seconds since
// 1970; `badge_service` is where his badges have their pictures.
Json client_view(const Session& session, std::int64_t clid, std::int64_t now,
                 const std::string& badge_service);

}  // namespace kq
