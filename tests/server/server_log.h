#pragma once

#include "server/test_server.h"

namespace kq {

// The log that administrators read.
void note(TestServer& server, std::string_view action, ClientId who, PropertyMap details = {});
// What somebody has had the server do, if it is worth a line. Passwords and keys stay out.
void note_command(TestServer& server, ClientId who, const std::vector<Command>& entries);

}  // namespace kq
