#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "session/server_id.h"

namespace kq {

// The permanent keys of all servers that the user has visited, in "known-servers.json" (trust on first use).
// If a server later has another key, an attacker may be pretending to be that server.
//
// Each key is stored for the address that the user enters, and not for the IP address. So a server may move
// to another computer. If an attacker redirects the address to their own computer, the user gets a question
// first. If a server has two addresses, each has its own entry from the first visit. Call these functions on
// the thread pool.

std::string known_server_key(const fs::path& data_dir,
                             std::string_view address);  // "" = first visit
Result<> remember_server_key(const fs::path& data_dir, std::string_view address, std::string_view key);

// Stores which server uses which unique id, in "known-server-ids.json". An id always belongs to the first
// server that has used it, even if the user accepts a new key for that server.
ServerIds known_server_ids(const fs::path& data_dir);
Result<> remember_server_id(const fs::path& data_dir, std::string_view id, std::string_view key);

}  // namespace kq
