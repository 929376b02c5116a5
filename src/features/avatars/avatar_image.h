#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "features/pictures/painter.h"

namespace kq {

// Turns a picture that the user has chosen into the avatar to upload. A PNG or JPEG becomes a JPEG of at most
// 320 pixels on its longer side. Its size and quality are reduced until it has at most `limit` bytes. If that
// is impossible, the result is larger than the limit. Pictures in other formats stay unchanged, and so do
// tiny and unreadable ones.
Task<std::string> prepare_avatar(Runtime& runtime, Painter& painter, std::string picture, std::size_t limit);

// Returns the MD5 hash of an avatar in hexadecimal digits. The server tells this hash to everybody.
std::string avatar_hash(std::string_view bytes);
std::string avatar_url(std::string_view bytes);  // returns the avatar as a data URL

}  // namespace kq
