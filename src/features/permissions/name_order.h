#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace kq {

// What names of groups and permissions are sorted by: signs before digits before letters, whatever their
// case. Names that differ in nothing else keep the order of their bytes.
using NameKey = std::pair<std::u32string, std::string>;
NameKey name_key(std::string_view name);

}  // namespace kq
