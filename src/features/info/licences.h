#pragma once

#include "connection/connections.h"
#include "runtime/http.h"

namespace kq {

// After the login to a server, asks the licence service for the server's licence class, and remembers it for
// ten minutes. Without a service it does nothing.
void look_up_licences(Connections& connections, Http http, std::string service);

// Reads the licence class from the service's answer: 0 if the server has no valid licence, nothing if the
// answer makes no sense. `now` is in milliseconds since 1970.
std::optional<std::int64_t> read_licence(const Json& answer, std::int64_t now);

}  // namespace kq
