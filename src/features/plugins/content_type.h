#pragma once

#include <string>
#include <string_view>

namespace kq {

// The MIME type of a plugin's file, by its extension.
std::string content_type(std::string_view file);

}  // namespace kq
