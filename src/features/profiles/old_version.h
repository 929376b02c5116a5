#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace kq {

// What version 2 of the program has left on this computer.

fs::path old_settings_dir();  // the folder with the identities and bookmarks of version 2
fs::path old_web_storage();   // the local storage of version 2's pages, a LevelDB database

// Reads the texts that pages have stored under these keys, in the same order. Works on a copy, so the folder
// does not change.
Result<std::vector<std::optional<std::string>>> read_web_storage(const fs::path& folder,
                                                                 const std::vector<std::string>& keys);

}  // namespace kq
