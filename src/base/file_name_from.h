#pragma once

#include <string>
#include <string_view>

namespace kq {

// Makes a file name from any text. Letters from A to Z, digits, "-", "." and "_" stay, and each group of
// other characters becomes one "_". So two different texts may get the same name.
std::string file_name_from(std::string_view text);

}  // namespace kq
