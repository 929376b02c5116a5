#pragma once

#include <QSize>
#include <string>

namespace kq {

// Pages need four bytes for every pixel that they draw, and for a moving picture the time to draw it again
// and again, however small its file is. So what others have chosen reaches them as it is only up to these.
inline constexpr std::int64_t most_moving_pixels = 2'000'000, most_drawn_pixels = 16'000'000;

void allow_large_pictures();  // else the library refuses to read them

// The first frame as a data URL, made smaller to fit. Empty when it cannot be read. Takes up to 256 MiB: one
// at a time.
std::string still_copy(const std::string& bytes, QSize most);

}  // namespace kq
