#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace kq {

// What version 2 of the program has left on this computer.

fs::path old_settings_dir();  // with its identities and bookmarks
fs::path old_web_storage();   // what its pages kept, a LevelDB folder

// The texts that pages kept under these keys, in the same order. Reads a copy: the folder stays as it is.
Result<std::vector<std::optional<std::string>>> read_web_storage(const fs::path& folder,
                                                                 const std::vector<std::string>& keys);

}  // namespace kq
