#include "features/pictures/picture_bytes.h"

#include <chrono>

#include "support/picture_file.h"

namespace kq {
namespace {

TEST(PictureBytes, TellHowLargeItIsDrawn) {
    for (auto format : {"PNG", "JPEG", "WEBP", "BMP", "ICO"}) {
        auto bytes = picture_file(format, {200, 100});
        EXPECT_EQ(pixel_count(bytes), 20'000) << format;
        for (std::size_t length = 0; length < 60; ++length) pixel_count(bytes.substr(0, length));
    }
    // A PNG with an unknown chunk before the one with its size. Its data look like a small size.
    auto png = picture_file("PNG", {200, 100});
    png.insert(8, std::string("\0\0\0\x08xxXx\0\0\0\1\0\0\0\1sum.", 20));
    EXPECT_EQ(pixel_count(png), 20'000);
    for (std::size_t length = 0; length < 60; ++length) pixel_count(png.substr(0, length));
    // Builds a photo like those of cameras: a thumbnail and other segments come before the picture's size.
    auto photo = picture_file("JPEG");
    photo.insert(2, "\xFF\xE1" + std::string{0, 40} + std::string(5, 'a') +
                        picture_file("JPEG", {9, 9}).substr(0, 33));
    EXPECT_EQ(pixel_count(photo), 30'000);
    // The file contains a second, smaller size near its end. The program must ignore it.
    const auto small = picture_file("JPEG", {9, 9});
    const auto size = small.find("\xFF\xC0");
    photo.insert(photo.size() - 2, small.substr(size, small.find("\xFF\xC4") - size));
    EXPECT_EQ(pixel_count(photo), 30'000);
    // A progressive JPEG with thousands of scans. Each scan draws the whole picture again, so the file must
    // count as having more pixels.
    const auto scan = photo.substr(photo.rfind("\xFF\xDA"));
    for (int i = 0; i < 3200; ++i) photo.insert(photo.size() - 2, scan.substr(0, scan.size() - 2));
    EXPECT_GT(pixel_count(photo), 100 * 30'000);
}

// `without_metadata` removes all data that decoders do not need. The other parts of the file stay unchanged,
// byte for byte.
TEST(PictureBytes, OfAPhotoAreThePictureItsColoursAndWhichSideIsUp) {
    using namespace std::string_literals;
    auto part = [](char kind, const std::string& content) {
        return "\xFF"s + kind + '\0' + char(content.size() + 2) + content;
    };
    const auto picture = picture_file("JPEG");
    // The first 20 bytes of the file contain the "JFIF" segment. The test inserts other segments after it.
    const auto begin = picture.substr(0, 20), rest = picture.substr(20);
    const auto colours = part('\xE2', "ICC_PROFILE\0\1\1..."s) + part('\xEE', "Adobe\0d\0\0\0\0\1"s);
    const auto noise = part('\xE2', "MPF\0..."s) + part('\xE1', "http://ns.adobe.com/xap/1.0/\0home"s) +
                       part('\xED', "Photoshop 3.0\0Ann"s) + part('\xFE', "home") + part('\xE0', "JFXX\0.");
    const auto turned = part('\xE1', "Exif\0\0MM\0*\0\0\0\10\0\1\1\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0"s);
    const auto from_camera = part('\xE1',
                                  "Exif\0\0II*\0\10\0\0\0\2\0"
                                  "\x0F\1\2\0\4\0\0\0Ann\0"
                                  "\x12\1\3\0\1\0\0\0\6\0\0\0\0\0\0\0home"s);
    const auto film = "ftypmp42" + picture;

    EXPECT_EQ(without_metadata(picture), picture);
    EXPECT_EQ(without_metadata(begin + from_camera + noise + colours + rest + film),
              begin + turned + colours + rest);
    const auto with_copy = "\xFF\xD8"s + part('\xE0', begin.substr(6, 12) + "\1\1rgb");
    EXPECT_EQ(without_metadata(with_copy + rest), picture);
    // This file has no end marker, and there are markers within its pixel data.
    const auto lines = rest.substr(0, rest.size() - 2) +
                       "\xFF\0a\xFF\xD0"
                       "b\xFF\xFF\xD1"
                       "c"s;
    EXPECT_EQ(without_metadata(begin + noise + lines), begin + lines);
    const auto torn = begin + from_camera;
    EXPECT_EQ(without_metadata(torn), torn);
    for (std::size_t length = 3; length < 400; ++length)
        without_metadata((begin + from_camera + noise + rest).substr(0, length));
}

TEST(PictureBytes, OfAPngArePassedOnWithoutWhatItTells) {
    using namespace std::string_literals;
    auto chunk = [](const std::string& name, const std::string& content) {
        return "\0\0\0"s + char(content.size()) + name + content + "sum.";
    };
    const auto picture = picture_file("PNG");
    const auto begin = picture.substr(0, 33), rest = picture.substr(33);
    const auto noise = chunk("tEXt", "Author\0Ann"s) + chunk("zTXt", "home") + chunk("iTXt", "home") +
                       chunk("eXIf", "II*\0\10\0\0\0\0\0home"s) + chunk("tIME", "yesterday");
    const auto from_camera = chunk("eXIf",
                                   "II*\0\10\0\0\0\2\0"
                                   "\x0F\1\2\0\4\0\0\0Ann\0"
                                   "\x12\1\3\0\1\0\0\0\6\0\0\0\0\0\0\0home"s);
    const auto turned =
        "\0\0\0\x1A"
        "eXIfMM\0*\0\0\0\10\0\1\1\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0\xD6\x67\x4B\x69"s;
    const auto moves = chunk("acTL", "........");

    EXPECT_EQ(without_metadata(picture), picture);
    EXPECT_EQ(without_metadata(begin + noise + from_camera + moves + rest + "what was cropped"),
              begin + turned + moves + rest);
    EXPECT_EQ(without_metadata(begin + noise), begin + noise) << "no picture";
    for (std::size_t length = 8; length < 250; ++length)
        without_metadata((begin + from_camera + noise + rest).substr(0, length));
}

TEST(PictureBytes, OfAWebPArePassedOnWithoutWhatItTells) {
    using namespace std::string_literals;
    auto file = [](const std::string& chunks) {
        return "RIFF"s + char(chunks.size() + 4) + char((chunks.size() + 4) >> 8) + "\0\0WEBP"s + chunks;
    };
    auto head = [](char flags) { return "VP8X\x0A\0\0\0"s + flags + "\0\0\0\x2B\1\0\x63\0\0"s; };
    const auto picture = picture_file("WEBP"), drawn = picture.substr(12);
    const auto place = "XMP \5\0\0\0home.\0"s, camera = "EXIF\x0E\0\0\0II*\0\10\0\0\0\0\0home"s;
    const auto turned = "EXIF\x1A\0\0\0MM\0*\0\0\0\10\0\1\1\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0"s;

    EXPECT_EQ(without_metadata(picture), picture);
    EXPECT_EQ(without_metadata(file(head(0x1C) + drawn + camera + place) + "film"), file(head(0x10) + drawn));
    EXPECT_EQ(without_metadata(file(head(0x0C) + drawn + turned + place)), file(head(0x08) + drawn + turned));
    EXPECT_EQ(without_metadata(file(head(0x0C) + place)), file(head(0x0C) + place)) << "no picture";
    const auto whole = file(head(0x0C) + camera + place + drawn);
    for (std::size_t length = 12; length < whole.size(); ++length) without_metadata(whole.substr(0, length));
}

// This photo is made to keep the program busy. It has 50,000 Exif segments. Each of them claims to have
// 65,535 entries, but ends before the first one.
TEST(PictureBytes, OfAPhotoMadeToHoldUpTheProgramAreReadAtOnce) {
    using namespace std::string_literals;
    std::string photo = "\xFF\xD8";
    for (int i = 0; i < 50'000; ++i)
        photo +=
            "\xFF\xE1\0\x10"
            "Exif\0\0\xFF\xFF*\0\0\0\0\0"s;
    const auto begin = std::chrono::steady_clock::now();
    without_metadata(photo);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
}

TEST(PictureBytes, MayMoveUpToFullHd) {
    auto moving = [](int width, int height) {
        std::string webp = "RIFF....WEBPVP8X....\2...";
        for (int side : {width - 1, height - 1}) webp += {char(side & 255), char(side >> 8), '\0'};
        return webp;
    };
    EXPECT_TRUE(is_small_enough(moving(1920, 1080)));
    EXPECT_FALSE(is_small_enough(moving(2560, 1440)));
}

TEST(PictureBytes, OfOtherKindsTellNothing) {
    const std::string drawing = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'><rect/></svg>";
    for (const std::string& bytes : {drawing, "\xEF\xBB\xBF" + drawing, picture_file("PPM"),
                                     picture_file("XPM"), picture_file("TIFF"), std::string()}) {
        EXPECT_EQ(pixel_count(bytes), 0) << bytes.substr(0, 9);
        EXPECT_EQ(picture_format(bytes), "") << bytes.substr(0, 9);
    }
}

}  // namespace
}  // namespace kq
