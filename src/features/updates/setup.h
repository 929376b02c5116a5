#pragma once

#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// Runs the setup program that comes with an update. All functions here block.

// Unpacks the update into a new folder, which only the user can read, and finds its setup program: the one
// file at the top whose name begins with "talvorikq-setup". Fails if the archive is damaged, too large or
// incomplete, or has several such files. Then the folder is deleted.
Result<fs::path> unpack_update(std::string_view archive, const fs::path& folder);

// Starts the setup program with the user's rights, and returns once it runs. The setup program continues when
// this program ends.
Result<> start_setup(const fs::path& setup);

// Installs the archive if the program belongs to all users of the computer. The system asks for the
// administrator's password. Other programs of the user could change files in the user's folders. So a helper,
// which they cannot change, copies the archive and installs it only if its signature is valid. Returns once
// the installation has begun. When the helper and this program have ended, the program is started again, with
// `update_end`. If this program still runs after a minute and a half, the new process starts all the same,
// and passes the result to this program.
Result<> install_for_all(const fs::path& archive, const std::string& version, const std::string& signature);

// Whether a program from this folder is running, or another program is about to start one, for example after
// it has asked for the administrator's password.
bool is_folder_in_use(const fs::path& folder);

// Whether the program belongs to all users of the computer: then there is a helper for updates.
bool is_installed_for_all();

// Whether some program has locked this file. This needs no right to open the file.
bool is_locked(const fs::path& file);

}  // namespace kq
