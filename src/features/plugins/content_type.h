#pragma once

#include <string>
#include <string_view>

namespace kq {

// What a browser is told of a plugin's file, by the end of its name.
std::string content_type(std::string_view file);

}  // namespace kq
