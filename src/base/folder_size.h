#pragma once

#include <cstdint>

#include "base/files.h"

namespace kq {

// Of a file, or of all in a folder and below. Links are not followed. Both block: for the pool.
std::uint64_t bytes_in(const fs::path& place);

// When a folder has more than that, what takes most in it goes first, be it a folder, until the rest fits.
void remove_largest(const fs::path& folder, std::uint64_t most);

}  // namespace kq
