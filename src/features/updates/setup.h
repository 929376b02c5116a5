#pragma once

#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// The program in an update that puts it in place. All of these block.

// Unpacks the update into a new folder, readable by the user only, and finds its setup program: the one file
// at the top whose name begins with "talvorikq-setup". What is damaged, too large, incomplete or ambiguous is
// an error, and then there is no folder.
Result<fs::path> unpack_update(std::string_view archive, const fs::path& folder);

// Starts it as the user. Succeeds once it runs, and it goes on when this program ends.
Result<> start_setup(const fs::path& setup);

// Lets the administrator install what the archive has, for a program that belongs to all users; the system
// asks for his password. The user's other programs could change or start whatever lies in his folders: so
// there is a helper out of their reach, which takes a copy and installs it if it has the right signature.
// Succeeds once it does so. When that and this program have ended, the program is started again, with
// `update_end`. The user may keep this one: then it gets that start, a minute and a half later.
Result<> install_for_all(const fs::path& archive, const std::string& version, const std::string& signature);

// Something out of this folder runs, or waits for the password to do so.
bool is_at_work(const fs::path& folder);

// There is such a helper.
bool is_installed_for_all();

// Some program has locked this file. Who may not open it may ask, too.
bool is_locked(const fs::path& file);

}  // namespace kq
