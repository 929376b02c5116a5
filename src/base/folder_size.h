#pragma once

#include <cstdint>

#include "base/files.h"

namespace kq {

// The bytes of a file, or of all files in a folder and below. Symlinks are not followed. Both functions
// block: call them on the pool.
std::uint64_t bytes_in(const fs::path& place);

// Deletes the largest entries of a folder, be they files or whole folders, until at most `most` bytes are
// left.
void remove_largest(const fs::path& folder, std::uint64_t most);

}  // namespace kq
