#pragma once

#include "connection/connections.h"
#include "runtime/http.h"

namespace kq {

// Learns the licence class of each server after the login there, and remembers it for ten minutes. Without a
// service nobody is asked.
void look_up_licences(Connections& connections, Http http, std::string service);

// The class in an answer of the service: 0 when the server has no licence that counts; none when the answer
// makes no sense. `now` in milliseconds since 1970.
std::optional<std::int64_t> read_licence(const Json& answer, std::int64_t now);

}  // namespace kq
