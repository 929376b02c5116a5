#pragma once

#include <functional>

#include "base/files.h"

namespace kq {

namespace failure {
constexpr std::string_view data_gone = "data-gone";
}

// The user's data may be on a disk that can disappear while the program runs, like a USB stick or a network
// share. The data folder is then missing or empty. Without this protection, the program would think that it
// starts for the first time: it would create a new identity, which no server knows, and lose everything that
// the user stores.

// From now on, nothing is written into `folder` while the disk with the user's data is missing. The program
// recognises the disk by the content of the file `mark`, or by `folder` itself. One of the two is enough: a
// backup may replace the folder, and a program that syncs folders between computers may replace the mark.
// `tell` is called once after each loss of the disk, on the first thread that tries to write.
void guard_data_folder(const fs::path& folder, const fs::path& mark, std::function<void()> tell);

// Fails if `place` is in the data folder and the user's data are missing.
Result<> expect_data_folder(const fs::path& place);

// Creates the folder `place` and all folders above it. If `place` is in the data folder, this fails while the
// disk with the user's data is missing. A new, empty data folder would look like a first start.
Result<> make_folder(const fs::path& place);

}  // namespace kq
