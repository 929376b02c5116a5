#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/files.h"

namespace kq {

namespace failure {
constexpr std::string_view archive = "archive";  // the archive itself is to blame, not this computer
}

// What an archive from outside may ask of the disk: a small one can hold endless files (a zip bomb).
struct ArchiveLimits {
    std::uint64_t size = 512 << 20;  // of all files together
    std::size_t entries = 20'000;
    std::size_t depth = 32;          // of folders in folders
    std::size_t path_length = 1024;  // in bytes
    // For what the user will run: files stay executable, and an archive of which something would be left out
    // is an error.
    bool program = false;
    bool complete = false;  // the same error, but links are left out in silence
    bool only_zip = false;  // no tar
};

// Unpacks a ZIP or tar archive, told apart by its content, into a folder that must not exist yet. Links and
// devices are left out, and so is what would lie outside of the folder (path traversal), too deep or under
// too long a name, and what only Macs read. An archive that is damaged or too large is an error, and then
// there is no folder. Blocks: for the pool.
Result<> unpack_archive(const fs::path& archive, const fs::path& folder, const ArchiveLimits& limits = {});
Result<> unpack_archive_bytes(std::string_view archive, const fs::path& folder,
                              const ArchiveLimits& limits = {});

}  // namespace kq
