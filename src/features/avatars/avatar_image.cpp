/*
 * Prepares the picture that a user uploads as an avatar, and computes the hash and the data URL of
 * avatars. Decoding is left to the painter, and the many attempts at encoding run on the pool. The
 * caller must still check the size of the result, because it may exceed the limit.
 */
#include "features/avatars/avatar_image.h"

#include <QBuffer>
#include <QCryptographicHash>
#include <QImageWriter>
#include <algorithm>
#include <cmath>

#include "features/pictures/picture_bytes.h"
#include "features/pictures/resample.h"

namespace kq {
namespace {

constexpr int largest_side = 320, smallest_side = 48;
constexpr int qualities[] = {90, 80, 70, 60, 50, 40};

// The writer opens the buffer itself. A failed attempt gives "", which as_avatar skips.
std::string jpeg(const QImage& image, int quality) {
    QByteArray bytes;
    QBuffer buffer(&bytes);
    QImageWriter writer(&buffer, "jpeg");
    writer.setQuality(quality);
    return writer.write(image) ? bytes.toStdString() : "";
}

// The avatar as a JPEG; "" if none can be made.
std::string as_avatar(QImage image, std::size_t limit) {
    // A JPEG cannot be transparent. So a transparent pixel becomes opaque, with the colour that the picture's
    // file contains for it.
    image.convertTo(QImage::Format_RGB32);
    const int longest = std::max(image.width(), image.height());
    std::string best;
    // The sides shrink by a quarter each time: 320, 240, 180, 135, 101, 75, 56. A picture is never
    // enlarged, and below 48 pixels the loop does not run at all, so the result is "".
    for (int side = std::min(longest, largest_side); side >= smallest_side; side = side * 3 / 4) {
        auto scaled = [&](int length) {
            // Keeps the proportions: 1000 x 500 becomes 320 x 160. A very narrow picture still
            // keeps a width of 1.
            return std::max(1, int(std::lround(double(side) / longest * length)));
        };
        const QImage small = resample(image, {scaled(image.width()), scaled(image.height())}, catmull_rom);
        // Tries the best quality first, so the first result within the limit has the largest side
        // that can fit, at its best possible quality.
        for (int quality : qualities) {
            auto bytes = jpeg(small, quality);
            if (bytes.empty()) continue;
            if (best.empty() || bytes.size() < best.size()) best = std::move(bytes);
            if (best.size() <= limit) return best;
        }
    }
    return best;
}

}  // namespace

Task<std::string> prepare_avatar(Runtime& runtime, Painter& painter, std::string picture, std::size_t limit) {
    auto type = picture_mime_type(picture);
    if (type != "image/png" && type != "image/jpeg") co_return picture;
    // A very large picture, like a phone's photo, is made smaller while it is decoded.
    auto most =
        pixel_count(picture) > most_drawn_pixels ? QSize(4 * largest_side, 4 * largest_side) : QSize();
    auto image = co_await painter.pixels(picture, PictureSizeClass::large, most);
    if (!image) co_return picture;
    auto best = *co_await runtime.on_pool([&] { return as_avatar(std::move(*image), limit); });
    // The original is also kept if it fits the limit and the smallest JPEG does not.
    co_return best.empty() || (best.size() > limit && picture.size() <= limit) ? picture : best;
}

std::string avatar_hash(std::string_view bytes) {
    return QCryptographicHash::hash(QByteArrayView(bytes.data(), qsizetype(bytes.size())),
                                    QCryptographicHash::Md5)
        .toHex()
        .toStdString();
}

// JPEG files begin with the bytes FF D8.
std::string avatar_url(std::string_view bytes) {
    return data_url(bytes.starts_with("\xFF\xD8") ? "image/jpeg" : "image/png", bytes);
}

}  // namespace kq
