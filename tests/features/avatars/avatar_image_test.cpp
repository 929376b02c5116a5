/*
 * Checks how a picture becomes an avatar: a JPEG that fits into a square of 320 pixels and into a
 * limit of bytes. The tests encode pictures in memory, pass them through `prepared`, which runs
 * the asynchronous function to its end, and decode the result to look at its size and colours.
 * Input that cannot be improved must come back byte for byte. The last test covers the hash and
 * the data URL that are made from the bytes.
 */
#include "features/avatars/avatar_image.h"

#include <QBuffer>
#include <QImage>
#include <algorithm>

#include "support/result_of.h"
#include "support/test_program.h"

namespace kq {
namespace {

std::string encoded(const QImage& image, const char* format, int quality = -1) {
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    // This is EXPECT and not ASSERT, because ASSERT works only in functions that return void.
    EXPECT_TRUE(image.save(&buffer, format, quality));
    return buffer.data().toStdString();
}
QImage decoded(const std::string& bytes) {
    return QImage::fromData(reinterpret_cast<const uchar*>(bytes.data()), int(bytes.size()));
}
// A picture of noise, which is hard to compress.
QImage noise(int width, int height, QImage::Format format = QImage::Format_RGB32) {
    QImage image(width, height, format);
    // The sequence starts at 1 each time, so the noise is the same in every run. The product wraps
    // around at 32 bits, and the shift by 8 leaves 24 bits for the colours below an opaque alpha.
    std::uint32_t number = 1;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.setPixel(x, y, 0xFF000000 | (number = number * 1664525 + 1013904223) >> 8);
    return image;
}

constexpr std::size_t usual = 200'000;

struct AvatarImage : testing::Test, TestProgram {
    std::string prepared(const std::string& picture, std::size_t limit) {
        return result_of(runtime, prepare_avatar(runtime, painter_of(program), picture, limit)).value();
    }
};

TEST_F(AvatarImage, KeepsItsShapeWithinTheSquare) {
    // For 640 x 427, the height is 427 * 320 / 640 = 213.5, rounded to 214. For 1 x 1000, the
    // width would be 0.32, but it must not fall below 1. A picture of 100 x 50 is not enlarged.
    for (auto [width, height, wanted] : {std::tuple(1000, 500, QSize(320, 160)),
                                         {640, 427, {320, 214}},
                                         {1, 1000, {1, 320}},
                                         {4000, 3000, {320, 240}},
                                         {100, 50, {100, 50}}}) {
        QImage image(width, height, QImage::Format_RGB32);
        image.fill(QColor(200, 100, 50));
        for (auto format : {"PNG", "JPEG"}) {
            auto avatar = prepared(encoded(image, format), usual);
            EXPECT_TRUE(avatar.starts_with("\xFF\xD8"));
            EXPECT_EQ(decoded(avatar).size(), wanted);
            QColor middle = decoded(avatar).pixelColor(wanted.width() / 2, wanted.height() / 2);
            EXPECT_NEAR(middle.red(), 200, 3);
            EXPECT_NEAR(middle.blue(), 50, 3);
        }
    }
}

TEST_F(AvatarImage, GivesUpQualityThenSize) {
    const auto picture = encoded(noise(400, 300), "PNG");
    // This is larger than all the limits, so the first comparison cannot fail. From then on,
    // neither the bytes nor the width may grow when the limit shrinks.
    std::size_t before = 1 << 30;
    int side = 320;
    for (std::size_t limit : {100'000, 60'000, 30'000, 10'000, 3'000}) {
        auto avatar = prepared(picture, limit);
        EXPECT_LE(avatar.size(), limit);
        EXPECT_LE(avatar.size(), before);
        before = avatar.size();
        EXPECT_LE(decoded(avatar).width(), side);
        side = decoded(avatar).width();
    }
    EXPECT_LT(side, 320);
    // The avatar cannot be made as small as 100 bytes. The function then returns the smallest one that it can
    // make, so that the caller can tell the user its size.
    auto smallest = prepared(picture, 100);
    EXPECT_GT(smallest.size(), 100u);
    EXPECT_LT(smallest.size(), 3'000u);
}

TEST_F(AvatarImage, WhatIsTransparentShowsTheColourBelow) {
    QImage image(64, 64, QImage::Format_ARGB32);
    // The alpha is 0, but the pixels still hold a colour. JPEG has no alpha, so this colour must
    // appear.
    image.fill(qRgba(250, 120, 10, 0));
    QColor colour = decoded(prepared(encoded(image, "PNG"), usual)).pixelColor(30, 30);
    EXPECT_NEAR(colour.red(), 250, 3);
    EXPECT_NEAR(colour.green(), 120, 3);
}

TEST_F(AvatarImage, LeavesAloneWhatItCannotMakeBetter) {
    auto photo = encoded(noise(200, 200), "JPEG", 90);
    // The length is given because the text contains zero bytes, and a plain C string would end at
    // the first one.
    std::string bomb(
        "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\xea\x60\0\0\xea\x60\x08\x02\0\0\0\x0f\xb0\xe2\x15\0\0\x01\0IDAT",
        41);
    for (const std::string& picture :
         {std::string(), std::string("\xFF\xD8"), std::string("GIF89a..."), std::string("RIFF1234WEBP..."),
          encoded(noise(40, 40), "PNG"), encoded(noise(200, 200), "PNG").substr(0, 40), photo.substr(0, 100),
          bomb})
        EXPECT_EQ(prepared(picture, usual), picture);
}

TEST_F(AvatarImage, IsNamedByItsBytes) {
    EXPECT_EQ(avatar_hash("abc"), "900150983cd24fb0d6963f7d28e17f72");
    // The first two bytes decide the type. A single byte is too short for the JPEG mark, so the
    // URL says PNG.
    EXPECT_EQ(avatar_url("\xFF\xD8"), "data:image/jpeg;base64,/9g=");
    EXPECT_EQ(avatar_url("\xFF"), "data:image/png;base64,/w==");
}

}  // namespace
}  // namespace kq
