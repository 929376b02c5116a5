#pragma once

#include <optional>
#include <string>

#include "base/files.h"

namespace kq {

// The program in an update that puts it in place. All of these block.

// Unpacks the update into a new folder, readable by the user only, and finds its setup program: the one file
// at the top whose name begins with "talvorikq-setup". What is damaged, too large, incomplete or ambiguous is
// an error, and then there is no folder.
Result<fs::path> unpack_update(std::string_view archive, const fs::path& folder);

// The archive that it came in, and its SHA-256.
struct PackedSetup {
    fs::path archive;
    std::string digest;
};

// Starts it, for an installation that belongs to all users with the administrator's rights; the system asks
// for the password. While the user types it, his other programs could replace what lies in his folders: so
// root takes a copy of the archive, and runs the setup in that if it is the one we know. Succeeds once it
// runs, and it goes on when this program ends.
Result<> start_setup(const fs::path& setup, const std::optional<PackedSetup>& for_all = {});

// Something out of this folder runs, or waits for the password to do so.
bool is_at_work(const fs::path& folder);

// The user may not change the folder of the running program.
bool is_installed_for_all();

}  // namespace kq
