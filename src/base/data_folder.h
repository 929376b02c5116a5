#pragma once

#include <functional>

#include "base/files.h"

namespace kq {

namespace failure {
constexpr std::string_view data_gone = "data-gone";
}

// The user's data may lie on a disk that drops out while the program runs: a stick, a network share. Then the
// data folder is missing, or there is an empty one in its place. Whoever took that for a first start would
// make the user a stranger to his servers, and lose what he stores.

// From now on nothing is stored below `folder` while the user's data is gone. It is there as long as the file
// `mark` in the folder has its present content, or the folder is still the same one on the same disk. Either
// is enough: a backup may replace the folder, and a program that keeps the folders of several computers the
// same may replace the mark. `tell` is called once for each loss, on the thread of the first who then wants
// to store something.
void guard_data_folder(const fs::path& folder, const fs::path& mark, std::function<void()> tell);

// An error while `place` is below the data folder and that is gone.
Result<> expect_data_folder(const fs::path& place);

// Makes the folder `place` and all above it, unless the data folder is gone.
Result<> make_folder(const fs::path& place);

}  // namespace kq
