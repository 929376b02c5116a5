#include "features/media/picture_message.h"

#include <libyuv/convert.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace kq {
namespace {

static_assert(std::endian::native == std::endian::little);

// The browser's H.264 encoder sends nothing if a picture has more blocks of 16 x 16 pixels than this.
constexpr int most_blocks = 36864;

struct Head {
    MessageKind kind;
    std::uint32_t number = 0;
    // The size of the picture. In a message with sound, `width` is the number of sample pairs, and `height`
    // is the number of channels (2).
    std::uint32_t width, height;
    std::int64_t microseconds;  // pictures and sound use the same clock
};
static_assert(sizeof(Head) == 24);

// Resizes without filling the new bytes with zeros: a picture has some megabytes.
void resize(std::string& bytes, std::size_t size) {
    bytes.resize_and_overwrite(size, [&](char*, std::size_t) { return size; });
}

void write_head(std::string& message, MessageKind kind, int width, int height,
                std::chrono::steady_clock::time_point time) {
    auto since = std::chrono::duration_cast<std::chrono::microseconds>(time.time_since_epoch());
    Head head{kind, 0, std::uint32_t(width), std::uint32_t(height), since.count()};
    std::memcpy(message.data(), &head, sizeof(head));
}

// The colour format I420: a brightness for each pixel, then two colour values for each block of four pixels.
struct Planes {
    Planes(std::uint8_t* first, PictureSize size)
        : width(size.width),
          height(size.height),
          y(first),
          u(y + std::ptrdiff_t(width) * height),
          v(u + std::ptrdiff_t(width / 2) * (height / 2)) {}
    int width, height;
    std::uint8_t *y, *u, *v;
};
std::size_t bytes_of(PictureSize size) {
    return std::size_t(size.width) * std::size_t(size.height) * 3 / 2;
}
std::uint8_t* bytes_in(std::string& text, std::size_t offset = 0) {
    return reinterpret_cast<std::uint8_t*>(text.data()) + offset;
}

void convert(Pixels pixels, Planes to) {
    libyuv::ARGBToI420(pixels.first, pixels.stride, to.y, to.width, to.u, to.width / 2, to.v, to.width / 2,
                       to.width, to.height);
}

}  // namespace

PictureSize fit_picture(PictureSize picture, PictureSize largest) {
    double width = std::max(picture.width, 1), height = std::max(picture.height, 1);
    int most_wide = std::max(largest.width, 2), most_high = std::max(largest.height, 2);
    double scale = std::min({most_wide / width, most_high / height, 1.0});
    auto side = [&](double length, int most) {
        return std::max(std::min(int(std::round(length * scale)), most) & ~1, 2);
    };
    return {side(width, most_wide), side(height, most_high)};
}

PictureSize fit_picture(PictureSize picture, const PictureLimits& limits) {
    auto [width, height] = limits.largest;
    if (!limits.by_one_side) return fit_picture(picture, limits.largest);
    auto by_width = fit_picture(picture, PictureSize{width, 2 * height}),
         by_height = fit_picture(picture, PictureSize{2 * width, height});
    const PictureSize size = by_width.width > by_height.width ? by_width : by_height;
    auto blocks = [](int length) { return (length + 15) / 16; };
    if (blocks(size.width) * blocks(size.height) <= most_blocks) return size;
    const double scale = std::sqrt(3840.0 * 2160 / (double(size.width) * size.height));
    return {int(size.width * scale) & ~1, int(size.height * scale) & ~1};
}

std::string PictureWriter::write(Pixels pixels, std::chrono::steady_clock::time_point taken,
                                 std::string memory) {
    auto size = fit_picture({pixels.width, pixels.height}, limits);
    resize(memory, sizeof(Head) + bytes_of(size));
    write_head(memory, MessageKind::picture, size.width, size.height, taken);
    Planes message(bytes_in(memory, sizeof(Head)), size);

    // An odd last row or column is left out: scaling the picture to an even size would blur every letter.
    PictureSize even{pixels.width & ~1, pixels.height & ~1};
    if (size == even) {
        convert(pixels, message);
        return memory;
    }
    // The colour format needs at least 2 x 2 pixels. So a picture that is only one pixel wide or high is
    // replaced by 2 x 2 pixels in the colour of its first pixel.
    std::uint8_t points[2 * 2 * 4];
    if (pixels.width < 2 || pixels.height < 2) {
        for (int i = 0; i < 4; ++i) std::memcpy(points + 4 * i, pixels.first, 4);
        pixels = {points, 8, 2, 2};
        even = {2, 2};
    }
    resize(full_size, bytes_of(even));
    Planes full(bytes_in(full_size), even);
    convert(pixels, full);
    libyuv::I420Scale(full.y, full.width, full.u, full.width / 2, full.v, full.width / 2, full.width,
                      full.height, message.y, message.width, message.u, message.width / 2, message.v,
                      message.width / 2, message.width, message.height, libyuv::kFilterBox);
    return memory;
}

std::string sound_message(std::span<const float> samples, std::chrono::steady_clock::time_point begin) {
    std::string message;
    resize(message, sizeof(Head) + samples.size_bytes());
    write_head(message, MessageKind::sound, int(samples.size() / 2), 2, begin);
    std::memcpy(message.data() + sizeof(Head), samples.data(), samples.size_bytes());
    return message;
}

void set_message_number(std::string& message, std::uint32_t number) {
    std::memcpy(message.data() + offsetof(Head, number), &number, sizeof(number));
}

}  // namespace kq
