#pragma once

#include <vector>

#include "base/files.h"
#include "ipc/router.h"

namespace kq {

// One of the user's files that a crash or a full disk has damaged.
struct DamagedFile {
    std::string name;     // "identities.json"
    std::size_t rescued;  // how much could still be read: identities, favourites, settings, servers
};

// The paths of those that are there and cannot be read, as after a copy by the administrator.
struct UnreadableFiles {
    std::vector<std::string> paths;
    int reason = 0;  // the system's number
};
UnreadableFiles find_unreadable_files(const fs::path& data_dir);

// What stands before the damage takes the file's place, and the damaged one is kept aside. For the start,
// before anybody reads the files.
std::vector<DamagedFile> mend_damaged_files(const fs::path& data_dir);

// Mends them, and lets the page tell the user once.
void add_damaged_files_request(Router& router, const fs::path& data_dir);

}  // namespace kq
