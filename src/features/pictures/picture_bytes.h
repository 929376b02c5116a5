#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kq {

// The MIME type of a picture, by its first bytes: "image/png", "image/jpeg", "image/gif" or "image/webp", ""
// for all else.
std::string_view picture_mime_type(std::string_view bytes);

// The format of a picture, by its first bytes: "png", "jpeg", "gif", "webp", "bmp" or "ico", "" for all else.
std::string_view picture_format(std::string_view bytes);

// How many pixels a decoder would have to draw for this picture, read from the file's header. 0 = the header
// does not say, or the format is unknown.
std::int64_t pixel_count(std::string_view bytes);

bool is_animated(std::string_view bytes);  // whether the file seems to be animated

// The limit for pictures from servers, people and web pages. At this limit a decoded picture takes 32 MiB of
// memory.
inline constexpr std::int64_t most_small_pixels = 8'000'000;

// Limits for pictures from other people that pages get unchanged. A small file can have many pixels, and a
// page needs four bytes of memory for each pixel. An animated picture also takes processor time all the
// while. An animated banner in Full HD is still allowed.
inline constexpr std::int64_t most_moving_pixels = 2'100'000, most_drawn_pixels = 16'000'000;

// Whether a page may get this file unchanged. Animated pictures have a lower limit than others.
bool is_small_enough(std::string_view bytes);

// Removes the metadata from a JPEG, PNG or WebP, like the photo's place, its time and the device. The colours
// and the orientation stay. A file without picture data, or of another format, stays unchanged.
std::string without_metadata(std::string picture);

std::string data_url(std::string_view type, std::string_view bytes);

}  // namespace kq
