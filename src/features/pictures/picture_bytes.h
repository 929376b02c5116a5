#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kq {

// What the first bytes say: "image/png", "image/jpeg", "image/gif" or "image/webp", "" for all else.
std::string_view picture_type(std::string_view bytes);

// "png", "jpeg", "gif", "webp", "bmp" or "ico", "" for all else.
std::string_view picture_kind(std::string_view bytes);

// How many pixels somebody would have to draw, by the picture's beginning; 0 when it does not say, or is of
// another kind.
std::int64_t pixels_of(std::string_view bytes);

bool may_move(std::string_view bytes);  // it says that it has several frames

// No picture of a server, a person or a web page has more: then it takes at most 32 MiB when it is drawn.
inline constexpr std::int64_t most_small_pixels = 8'000'000;

// Pages need four bytes for every pixel that they draw, and for a moving picture the time to draw it again
// and again, however small its file is. So what others have chosen reaches them as it is only up to these.
// A banner in Full HD may move.
inline constexpr std::int64_t most_moving_pixels = 2'100'000, most_drawn_pixels = 16'000'000;

// Whether a page may draw this one as it is, small as it will be there.
bool is_small_enough(std::string_view bytes);

// A photo without where and when it was taken, by which device, and what else the file has beside the
// picture: its colours and which side is up stay. One that is no whole photo stays as it is.
std::string jpeg_alone(std::string jpeg);

std::string data_url(std::string_view type, std::string_view bytes);

}  // namespace kq
