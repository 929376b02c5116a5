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

// Installs an update for all users of the computer. The system asks for the administrator's password. Then a
// helper program copies the archive and checks the signature of the copy, because other programs could change
// the original. Returns once the installation has begun. After the installation, a script starts the program
// again with the result. Before that, the script waits up to 90 seconds for this process to end. If this
// process still runs then, the new one passes the result to it.
Result<> install_for_all(const fs::path& archive, const std::string& version, const std::string& signature);

// Whether the command line of one of the user's processes contains a path in this folder. Such a process runs
// a program from the folder, or is about to run it. For example, it may still be waiting for the
// administrator's password.
bool is_folder_in_use(const fs::path& folder);

// Whether the program is installed for all users of the computer. Such an installation includes a helper
// program that installs updates.
bool is_installed_for_all();

// Whether some program has locked this file. This needs no right to open the file.
bool is_locked(const fs::path& file);

}  // namespace kq
