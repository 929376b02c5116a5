#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kq {

// The MIME type of a picture, by its first bytes: "image/png", "image/jpeg", "image/gif" or "image/webp", ""
// for all else.
std::string_view picture_type(std::string_view bytes);

// The format of a picture, by its first bytes: "png", "jpeg", "gif", "webp", "bmp" or "ico", "" for all else.
std::string_view picture_kind(std::string_view bytes);

// How many pixels a program would have to draw for this picture, read without drawing it. 0 = the file does
// not say, or is of another kind.
std::int64_t pixels_of(std::string_view bytes);

bool may_move(std::string_view bytes);  // whether the picture says that it has several frames

// The limit for pictures of servers, people and web pages: so each takes at most 32 MiB when it is drawn.
inline constexpr std::int64_t most_small_pixels = 8'000'000;

// Limits for pictures that others have chosen and that pages get unchanged. A page needs four bytes of memory
// for every pixel. An animated picture also costs the time to draw it again and again. Both have nothing to
// do with the size of the file. An animated banner in Full HD is still allowed.
inline constexpr std::int64_t most_moving_pixels = 2'100'000, most_drawn_pixels = 16'000'000;

// Whether a page may get this picture unchanged for a place where only small pictures are shown.
bool is_small_enough(std::string_view bytes);

// Removes from a photo what the file has beside the picture, like the place and time of the photo and the
// device. The colours and the orientation stay. A file without picture data stays as it is.
std::string jpeg_alone(std::string jpeg);

std::string data_url(std::string_view type, std::string_view bytes);

}  // namespace kq
