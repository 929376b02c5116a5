#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kq {

// What the first bytes say: "image/png", "image/jpeg", "image/gif" or "image/webp", "" for all else.
std::string_view picture_type(std::string_view bytes);

// How many pixels a page would have to draw, by the picture's beginning; 0 when it does not say.
std::int64_t pixels_of(const std::string& bytes);

bool may_move(std::string_view bytes);  // it says that it has several frames

// No picture of a server, a person or a web page has more: then it takes at most 32 MiB when it is drawn.
inline constexpr std::int64_t most_small_pixels = 8'000'000;

std::string data_url(std::string_view type, std::string_view bytes);

}  // namespace kq
