#pragma once

#include <QBuffer>
#include <QImageReader>
#include <string>

namespace kq {

// Pages need four bytes for every pixel that they draw, and for a moving picture the time to draw it again
// and again, however small its file is. So what others have chosen reaches them as it is only up to these.
inline constexpr std::int64_t most_moving_pixels = 2'000'000, most_drawn_pixels = 16'000'000;

// Reads a picture of others as the kind that it is; nothing of a kind that none of them has.
class PictureReader {
  public:
    explicit PictureReader(const std::string& bytes);
    QImageReader* operator->() { return &reader; }

  private:
    QByteArray data;
    QBuffer buffer{&data};
    QImageReader reader;
};

// The first frame as a data URL, made smaller to fit. Empty when it cannot be read. Takes up to 256 MiB: one
// at a time.
std::string still_copy(const std::string& bytes, QSize most);

}  // namespace kq
