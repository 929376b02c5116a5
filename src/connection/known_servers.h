#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "session/server_id.h"

namespace kq {

// The lasting keys of the servers that the user has visited, in "known-servers.json" (trust on first use). A
// server that later answers with another key may be a false one.
//
// Each key is kept for the name that the user enters, not for the IP address found for that name. So a server
// may move, and if an attacker leads the name to a computer of their own, the user is asked first. Two names
// of one server are two entries, each made at the first visit. Call these functions on the pool.

std::string known_server_key(const fs::path& data_dir,
                             std::string_view address);  // "" before the first visit
Result<> remember_server_key(const fs::path& data_dir, std::string_view address, std::string_view key);

// Which server uses which unique id, in "known-server-ids.json". The first server that uses an id keeps it,
// even when the user accepts another key for that server.
ServerIds known_server_ids(const fs::path& data_dir);
Result<> remember_server_id(const fs::path& data_dir, std::string_view id, std::string_view key);

}  // namespace kq
