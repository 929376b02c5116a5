#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace kq {

// The sort key for names of groups and permissions: punctuation before digits before letters, ignoring case.
// Names that differ only in case are sorted by their bytes.
using NameKey = std::pair<std::u32string, std::string>;
NameKey name_key(std::string_view name);

}  // namespace kq
