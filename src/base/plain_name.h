#pragma once

#include <string>
#include <string_view>

namespace kq {

// A file name out of any text: letters, digits, "-", "." and "_" stay, whatever else stands together becomes
// one "_". Texts that differ only in the latter have the same.
std::string plain_name(std::string_view text);

}  // namespace kq
