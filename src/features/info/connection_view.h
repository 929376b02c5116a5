#pragma once

#include "base/json.h"
#include "session/session.h"

namespace kq {

// The quality of a person's connection to the server. `connection` has the known properties of the person and
// of the connection. `server` has the server's properties, of which only the quotas for uploads and downloads
// are used. Unknown counters are -1. Returns null if nothing is known.
Json client_connection_view(std::int64_t clid, const PropertyMap& connection, const PropertyMap& server);

// The quality of the server's own connection, from the numbers that the server sends.
Json server_connection_view(const Tab& tab, const PropertyMap& connection);

}  // namespace kq
