#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Groups and permissions of a server: what pages show and change, and what the user himself may do there.

// As the server calls it; "" while we do not know.
std::string permission_name(Tab& tab, std::int64_t id);

// The value that the user himself has; none when the server has not told it.
std::optional<std::int64_t> own_permission(Tab& tab, std::int64_t id);

}  // namespace kq
