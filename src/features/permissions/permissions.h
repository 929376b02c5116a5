#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Groups and permissions of a server: what pages show and change, and what the user may do there.

// The server's name for a permission; "" while it is unknown.
std::string permission_name(Tab& tab, std::int64_t id);

// The user's own value of a permission; none if the server has not sent it.
std::optional<std::int64_t> own_permission(Tab& tab, std::int64_t id);

}  // namespace kq
