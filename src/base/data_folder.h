#pragma once

#include <functional>

#include "base/files.h"

namespace kq {

namespace failure {
constexpr std::string_view data_gone = "data-gone";
}

// The disk with the user's data can drop out while the program runs. Its folder is gone then, or an empty one
// lies in its place, and whoever took that for a first start would make the user a stranger and lose what he
// stores.

// From now on nothing is stored below `folder` while this is so. The folder is known by itself and by
// what stands in `mark`, a file in it: a backup, or what keeps folders of several computers the same, may
// replace one of them. `tell` hears of the loss as soon as somebody wants to store something, once, on his
// thread.
void guard_data_folder(const fs::path& folder, const fs::path& mark, std::function<void()> tell);

// An error for a place below the folder while that is gone.
Result<> expect_data_folder(const fs::path& place);

// With all above it, unless the folder is gone.
Result<> make_folder(const fs::path& place);

}  // namespace kq
