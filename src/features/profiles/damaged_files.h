#pragma once

#include <vector>

#include "base/files.h"
#include "ipc/router.h"

namespace kq {

// One of the user's files that a crash or a full disk has damaged.
struct DamagedFile {
    std::string name;     // "identities.json"
    std::size_t rescued;  // how many identities, favourites, settings or servers could still be read
};

// The user's files that exist but cannot be read. This happens for example when an administrator has copied
// them, and they belong to another user now.
struct UnreadableFiles {
    std::vector<std::string> paths;
    int reason = 0;  // the system's error number
};
UnreadableFiles find_unreadable_files(const fs::path& data_dir);

// Repairs the user's files that a crash or a full disk has damaged. Each file keeps the part before the
// damage, and the damaged original is kept under another name. Call this when the program starts, before
// other code reads the files.
std::vector<DamagedFile> mend_damaged_files(const fs::path& data_dir);

// Calls `mend_damaged_files`, and adds a request with which the page gets the list of mended files. The list
// is given out only once, so that the user is not told twice.
void add_damaged_files_request(Router& router, const fs::path& data_dir);

}  // namespace kq
