#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "session/server_id.h"

namespace kq {

// Stores the permanent key of each server that the user has visited, in "known-servers.json" (trust on first
// use). If a server later has another key, an attacker may be pretending to be that server.
//
// Each key belongs to the address that the user enters, not to the IP address. So a server may move to
// another computer and keep its key. If an attacker redirects the address to their own computer, the key is
// different, and the user is asked. A server with two addresses has an entry for each of them. Call these
// functions on the thread pool.

std::string known_server_key(const fs::path& data_dir,
                             std::string_view address);  // returns "" at the first visit
Result<> remember_server_key(const fs::path& data_dir, std::string_view address, std::string_view key);

// Servers have unique ids. The file "known-server-ids.json" stores which server was the first to use an
// id. The id belongs to that server for ever: if another server uses the same id, the entry does not change.
// If the user accepts a new key for a server, the server keeps its ids.
ServerIds known_server_ids(const fs::path& data_dir);
Result<> remember_server_id(const fs::path& data_dir, std::string_view id, std::string_view key);

}  // namespace kq
