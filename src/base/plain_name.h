#pragma once

#include <string>
#include <string_view>

namespace kq {

// Makes a file name out of any text: the letters A to Z, digits, "-", "." and "_" stay, and each run of other
// characters becomes one "_". So two different texts may get the same name.
std::string plain_name(std::string_view text);

}  // namespace kq
