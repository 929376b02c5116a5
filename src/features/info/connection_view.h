#pragma once

#include "base/json.h"
#include "session/session.h"

namespace kq {

// How good somebody's connection to the server is. `connection` holds what is known of him and of his
// connection, `server` the server's quotas. Figures that nobody has told are -1. Null when nothing is known.
Json client_connection_view(std::int64_t clid, const PropertyMap& connection, const PropertyMap& server);

// The same for the server, out of its own figures.
Json server_connection_view(const Tab& tab, const PropertyMap& connection);

}  // namespace kq
