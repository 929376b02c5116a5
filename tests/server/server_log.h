#pragma once

#include "server/test_server.h"

namespace kq {

// Adds a line to the log that administrators can read.
void note(TestServer& server, std::string_view action, ClientId who, PropertyMap details = {});
// Logs a client's command if it is important enough. The log contains no passwords and keys.
void note_command(TestServer& server, ClientId who, const std::vector<Command>& entries);

}  // namespace kq
