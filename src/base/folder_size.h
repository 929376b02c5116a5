#pragma once

#include <cstdint>

#include "base/files.h"

namespace kq {

// Returns the size of a file, or of all files in a folder and its subfolders, in bytes. Symlinks are not
// followed. Both functions block, so call them on the thread pool.
std::uint64_t bytes_in(const fs::path& place);

// Deletes the largest files and subfolders of a folder until at most `most` bytes are left.
void remove_largest(const fs::path& folder, std::uint64_t most);

}  // namespace kq
