#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "session/server_id.h"

namespace kq {

// The lasting keys of the servers that the user has visited, in "known-servers.json" (trust on first use):
// whoever answers with another one later may be somebody else.
//
// A server goes by the name under which the user looks for it, not by the number found for that name: so it
// may move, and whoever leads the name to a machine of his own does not get in unasked. Two names of one
// server are two entries, each made at the first visit. Called on the pool.

std::string known_server_key(const fs::path& data_dir,
                             std::string_view address);  // "" before the first visit
Result<> remember_server_key(const fs::path& data_dir, std::string_view address, std::string_view key);

// The ids that servers call theirs, in "known-server-ids.json": the first who uses one keeps it, also when
// the user accepts another key of his.
ServerIds known_server_ids(const fs::path& data_dir);
Result<> remember_server_id(const fs::path& data_dir, std::string_view id, std::string_view key);

}  // namespace kq
