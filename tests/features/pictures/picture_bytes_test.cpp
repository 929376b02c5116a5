#include "features/pictures/picture_bytes.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QImage>
#include <boost/crc.hpp>

#include "features/pictures/picture_copy.h"

namespace kq {
namespace {

std::string picture(const char* format, QSize size = {300, 100}) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::red);
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    EXPECT_TRUE(image.save(&buffer, format));
    return buffer.data().toStdString();
}

std::string big_number(std::size_t number) {
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}

std::string with_texts(std::string png, int count, const std::string& packed) {
    const std::string text = "zTXta" + std::string(2, '\0') + packed;
    boost::crc_32_type sum;
    sum.process_bytes(text.data(), text.size());
    const std::string chunk = big_number(text.size() - 4) + text + big_number(sum.checksum());
    constexpr std::size_t behind_the_size = 33;
    while (count-- > 0) png.insert(behind_the_size, chunk);
    return png;
}

long most_megabytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss >> 10;
}

TEST(PictureBytes, TellHowLargeItIsDrawn) {
    for (auto format : {"PNG", "JPEG", "WEBP", "BMP", "ICO"}) {
        auto bytes = picture(format, {200, 100});
        EXPECT_EQ(pixels_of(bytes), 20'000) << format;
        EXPECT_FALSE(still_copy(bytes, {50, 50}).empty()) << format;
        for (std::size_t length = 0; length < 60; ++length) pixels_of(bytes.substr(0, length));
    }
    // As cameras write it: with a small picture and other parts before the size.
    auto photo = picture("JPEG");
    photo.insert(
        2, "\xFF\xE1" + std::string{0, 40} + std::string(5, 'a') + picture("JPEG", {9, 9}).substr(0, 33));
    EXPECT_EQ(pixels_of(photo), 30'000);
}

TEST(PictureBytes, OfOtherKindsAreNeverRead) {
    const std::string drawing = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'><rect/></svg>";
    for (const std::string& bytes : {drawing, "\xEF\xBB\xBF" + drawing, picture("PPM"), picture("XPM"),
                                     picture("TIFF"), std::string()}) {
        EXPECT_EQ(pixels_of(bytes), 0) << bytes.substr(0, 9);
        EXPECT_EQ(still_copy(bytes, {9, 9}), "") << bytes.substr(0, 9);
    }
}

TEST(PictureBytes, TextsInAPictureAreNotUnpacked) {
    auto packed = qCompress(QByteArray(7 << 20, 'a')).mid(4).toStdString();  // behind Qt's own four bytes
    auto png = with_texts(picture("PNG"), 60, packed);
    EXPECT_LT(png.size(), 1u << 20);
    const auto before = most_megabytes();
    EXPECT_EQ(pixels_of(png), 30'000);
    EXPECT_FALSE(still_copy(png, {100, 100}).empty());
    EXPECT_LT(most_megabytes() - before, 100);
    EXPECT_EQ(without_texts(png), picture("PNG"));
    EXPECT_EQ(without_texts(png.substr(0, 50)), picture("PNG").substr(0, 33)) << "ends within a text";
}

}  // namespace
}  // namespace kq
