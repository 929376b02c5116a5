#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "features/pictures/painter.h"

namespace kq {

// What is uploaded for a picture that somebody has chosen as his avatar: a JPEG of at most 320 pixels on its
// longer side, as good and as large as the limit in bytes lets it be. What is neither PNG nor JPEG stays as
// it is, and so does what cannot be read or is tiny. When nothing fits, the result is larger than the limit.
Task<std::string> prepare_avatar(Runtime& runtime, Painter& painter, std::string picture, std::size_t limit);

std::string avatar_hash(
    std::string_view bytes);                     // what the server tells everybody: MD5 in hexadecimal digits
std::string avatar_url(std::string_view bytes);  // as a data URL

}  // namespace kq
