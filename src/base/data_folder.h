#pragma once

#include <functional>

#include "base/files.h"

namespace kq {

namespace failure {
constexpr std::string_view data_gone = "data-gone";
}

// The user's data may lie on a disk that disappears while the program runs: a USB stick, a network share.
// Then the data folder is missing, or there is an empty one in its place. If the program took that for a
// first start, it would give the user a new identity that no server knows, and lose what the user stores.

// From now on nothing is stored below `folder` while the user's data is gone. The data counts as present
// while the file `mark` in the folder has its present content, or while the folder is still the same one on
// the same disk. One of the two is enough: a backup may replace the folder, and a program that synchronises
// the folders of several computers may replace the mark. `tell` is called once for each loss, on the first
// thread that then wants to store something.
void guard_data_folder(const fs::path& folder, const fs::path& mark, std::function<void()> tell);

// Fails if `place` is in the data folder and the user's data is gone.
Result<> expect_data_folder(const fs::path& place);

// Makes the folder `place` and all above it, unless the data folder is gone.
Result<> make_folder(const fs::path& place);

}  // namespace kq
