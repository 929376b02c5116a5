#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/files.h"

namespace kq {

namespace failure {
// error kind: the archive is damaged, too large, or has a path that is not allowed
constexpr std::string_view archive = "archive";
}  // namespace failure

// Limits for unpacking archives from outside: a small archive can contain endless files (a zip bomb).
struct ArchiveLimits {
    std::uint64_t size = 512 << 20;  // total size of all unpacked files, in bytes
    std::size_t entries = 20'000;
    std::size_t depth = 32;          // how deep folders may be nested
    std::size_t path_length = 1024;  // in bytes
    // For an archive with a program that the user will run. Its executable files stay executable, and an
    // entry that is not allowed is an error instead of being skipped.
    bool program = false;
    bool complete = false;  // fail if a path is not allowed, instead of skipping it
    bool only_zip = false;  // refuse tar archives
};

// Unpacks a ZIP or tar archive, told apart by its content, into a folder that must not exist yet. Skips
// links, devices, files that only macOS uses, and paths that are too long, too deep or outside of the folder
// (path traversal). If the archive is damaged or too large, this fails and leaves no folder behind. Blocks,
// so call it on the thread pool.
Result<> unpack_archive(const fs::path& archive, const fs::path& folder, const ArchiveLimits& limits = {});
Result<> unpack_archive_bytes(std::string_view archive, const fs::path& folder,
                              const ArchiveLimits& limits = {});

}  // namespace kq
