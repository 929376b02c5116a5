/*
 * Tests the painter, which leaves the reading of pictures to a child process, with good, damaged,
 * costly and huge input. The helpers build such files in memory, and `result` runs the runtime to
 * get the outcome of a task. Several tests paint an ordinary picture at the end, since the painter
 * must go on working after a bad file or the loss of its process.
 */
#include "features/pictures/painter.h"

#include <unistd.h>

#include <QImageWriter>
#include <boost/crc.hpp>
#include <csignal>
#include <fstream>
#include <iterator>

#include "support/picture_file.h"
#include "support/result_of.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::AllOf;
using testing::Each;
using testing::HasSubstr;

std::string repeated(std::string_view text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}
std::string drawing(const std::string& content, const std::string& attributes = "width='40' height='20'") {
    return "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink' " +
           attributes + ">" + content + "</svg>";
}
// Writes the low 32 bits with the highest byte first, as PNG requires: 300 becomes the bytes 0, 0,
// 1, 44.
std::string big_number(std::size_t number) {
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}
// Adds compressed text chunks to a PNG. The two zero bytes end the keyword "a" and name the
// compression method. The checksum covers the chunk's type and data, but the length counts only
// the data, hence the 4 that is subtracted.
std::string with_texts(std::string png, int count, const std::string& packed) {
    const std::string text = "zTXta" + std::string(2, '\0') + packed;
    boost::crc_32_type sum;
    sum.process_bytes(text.data(), text.size());
    const std::string part = big_number(text.size() - 4) + text + big_number(sum.checksum());
    // The signature has 8 bytes, and the header chunk has 25: 4 for its length, 4 for its type, 13
    // of data and 4 for the checksum. Other chunks may only come after it.
    constexpr std::size_t behind_the_size = 33;
    return png.insert(behind_the_size, repeated(part, count));
}

struct PainterTest : testing::Test, TestProgram {
    Painter& painter = painter_of(program);

    template <class T>
    Result<T> result(Task<T> task) {
        return result_of(runtime, std::move(task));
    }
};

TEST_F(PainterTest, PaintsEachKindUprightAndSmallEnough) {
    for (auto format : {"PNG", "JPEG", "WEBP", "BMP", "ICO"}) {
        auto file = picture_file(format, {200, 100});
        auto whole = result(painter.pixels(file)).value(),
             small = result(painter.pixels(file, PictureSizeClass::large, {50, 50})).value();
        EXPECT_EQ(whole.size(), QSize(200, 100)) << format;
        EXPECT_EQ(small.size(), QSize(50, 25)) << format;
        EXPECT_GT(small.pixelColor(25, 12).red(), 250) << format;
        EXPECT_LT(small.pixelColor(25, 12).green(), 5) << format;
    }
    // A photo from a phone that was held upright. Its Exif data tell the program to turn the picture by 90
    // degrees.
    auto photo = picture_file("JPEG", {200, 100});
    // The block goes behind the two bytes that start a JPEG. It contains zero bytes, so its length
    // of 36 must be given. Its own size field says 34 (0x22), because it does not count the two
    // bytes of the marker.
    photo.insert(2, std::string("\xFF\xE1\0\x22"
                                "Exif\0\0MM\0*\0\0\0\x08\0\1\x01\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0",
                                36));
    // Turned upright, the picture is 100 by 200, and that fits into 50 by 50 as 25 by 50. Without
    // the turn it would be 50 by 25.
    EXPECT_EQ(result(painter.pixels(photo, PictureSizeClass::small, {50, 50})).value().size(), QSize(25, 50));
}

TEST_F(PainterTest, PagesGetADrawingAsItsPixels) {
    const std::string box = "<rect width='999' height='999' fill='#00f'/>";
    // The size attributes are kept for the page, and missing ones become 100%. The `viewBox` is in
    // pixels: one inch is 96, and the ratio of 10 to 30 makes the height 288. With no size at all,
    // 300 by 150 is used.
    for (auto [attributes, size] :
         {std::pair("width='40' height='20'", R"(width="40px" height="20px" viewBox="0 0 40 20")"),
          {"viewBox='0 0 10 30'", R"(width="100%" height="100%" viewBox="0 0 10 30")"},
          {"width='1in' viewBox='0 0 10 30'", R"(width="1in" height="100%" viewBox="0 0 96 288")"},
          {"", R"(width="100%" height="100%" viewBox="0 0 300 150")"}}) {
        auto page = result(painter.for_page({drawing(box, attributes), "image/svg+xml"})).value();
        EXPECT_EQ(page.type, "image/svg+xml");
        EXPECT_THAT(page.content,
                    AllOf(HasSubstr(size), HasSubstr("data:image/png;base64,"), Not(HasSubstr("rect"))))
            << attributes;
    }
    // A parameter behind the type must not let the original drawing through to the page.
    auto told_more = result(painter.for_page({drawing(box), "image/svg+xml; charset=utf-8"})).value();
    EXPECT_THAT(told_more.content, Not(HasSubstr("rect")));
    auto image = result(painter.drawing(drawing("<rect width='20' height='20' fill='#00f'/>"))).value();
    // The 40 by 20 drawing is enlarged 3.2 times, so the square of 20 ends at pixel 64. Pixel 60
    // is therefore blue, and pixel 70 is transparent.
    EXPECT_EQ(image.size(), QSize(128, 64));
    EXPECT_EQ(image.pixelColor(60, 60), QColor(0, 0, 255));
    EXPECT_EQ(image.pixelColor(70, 60).alpha(), 0);
    EXPECT_EQ(result(painter.drawing(drawing(box, "width='9000' height='90'"))).value().size(),
              QSize(2000, 20));
}

// A data URL of more than 10 million characters freezes a page for seconds, and then crashes it.
TEST_F(PainterTest, APageCanTakeADrawingOfNoise) {
    const std::string noise =
        "<filter id='f'><feTurbulence baseFrequency='.9'/></filter>"
        "<rect width='100%' height='100%' filter='url(#f)'/>";
    for (auto size : {"width='2000' height='2000'", "width='900' height='2000'"}) {
        auto page = result(painter.for_page({drawing(noise, size), "image/svg+xml"}));
        ASSERT_TRUE(page) << size;
        // Noise hardly compresses, which makes it the worst case for the limit. The lower bound
        // proves that the filter was really painted; an empty picture would pass the upper bound
        // easily.
        EXPECT_GT(page->content.size(), 7'000'000) << "it is no noise";
        EXPECT_LT(page->content.size(), 9'000'000) << size;
    }
}

// Each of these pictures has once crashed a program that read it, or used up all its time or memory.
TEST_F(PainterTest, NothingInAPictureHarmsTheProgram) {
    // Each group uses the previous one twice, so the work doubles with each step: the last group
    // alone stands for 2^29, more than 500 million, paths.
    std::string copies = "<path id='a0' d='M0 0h9'/>";
    for (int i = 1; i < 30; ++i)
        copies += "<g id='a" + std::to_string(i) + "'>" +
                  repeated("<use xlink:href='#a" + std::to_string(i - 1) + "'/>", 2) + "</g>";
    const std::string deep = drawing(repeated("<g>", 200'000) + repeated("</g>", 200'000));
    const std::string noise =
        drawing("<filter id='f'>" + repeated("<feTurbulence numOctaves='99999'/>", 200) +
                    "</filter><rect width='999' height='999' filter='url(#f)'/>",
                "width='900' height='900'");
    for (const std::string& svg : {deep, drawing(copies), noise})
        EXPECT_FALSE(result(painter.drawing(svg))) << svg.substr(0, 200);
    EXPECT_FALSE(result(painter.pixels(picture_file("PNG", {200, 100}).substr(0, 90))));
    (void)result(painter.drawing(""));
    // An empty drawing once blocked the painter until the timeout.
    for (const std::string& svg : {deep, std::string()})
        EXPECT_EQ(result(painter.drawing(svg)).error().text, "it has failed before") << svg.size();
    // `qCompress` writes the length of the data before the compressed data. A PNG file does not contain this
    // length, so `mid(4)` removes it.
    auto packed = qCompress(QByteArray(7 << 20, 'a')).mid(4).toStdString();
    // Each text unpacks to 7 MiB, so 60 of them would need 420 MiB. The picture must still be
    // painted, as its pixels do not depend on them.
    EXPECT_TRUE(result(painter.pixels(with_texts(picture_file("PNG"), 60, packed)))) << "nobody reads them";
    EXPECT_TRUE(result(painter.pixels(picture_file("PNG", {20, 10}))));
}

TEST_F(PainterTest, LargeOnesLeaveAPlaceToTheOthers) {
    QImage image(1000, 1000, QImage::Format_RGB32);
    image.fill(Qt::red);
    QBuffer buffer;
    QImageWriter writer(&buffer, "jpeg");
    writer.setProgressiveScanWrite(true);
    ASSERT_TRUE(writer.write(image));
    auto slow = buffer.data().toStdString();
    // `last` is the start of the last scan, and `end` leaves out the two bytes of the end marker,
    // so that the copies go before it.
    const auto last = slow.rfind("\xFF\xDA"), end = slow.size() - 2;
    // Makes a JPEG that takes long to decode: it repeats the last pass of a progressive JPEG 300 times.
    slow.insert(end, repeated(slow.substr(last, end - last), 300));

    std::string order;
    auto paint = [&](char name, std::string file, PictureSizeClass kind) {
        // The task refers to `order` and `painter` by reference, so it has to finish before the
        // test returns. The name, file and kind are copied, because `paint` returns earlier.
        runtime.spawn([&, name, file, kind]() -> Task<> {
            if (co_await painter.copy(file, {50, 50}, kind)) order += name;
            co_return Result<>();
        });
    };
    for (char name : {'1', '2'}) paint(name, slow, PictureSizeClass::large);
    paint('x', picture_file("PNG"), PictureSizeClass::small);
    runtime.run_until_idle();
    // The small picture was requested last but is done first, so large ones must not take up all
    // the places. The large ones keep their order.
    EXPECT_EQ(order, "x12");
}

TEST_F(PainterTest, WithoutItsProgramNothingIsPainted) {
    // The first program does not exist, and the second one starts but ends without an answer. Both
    // must lead to an error and not to endless waiting.
    Painter none(runtime, folder.path / "nothing"), silent(runtime, "/bin/true");
    for (auto* each : {&none, &silent}) {
        EXPECT_FALSE(result(each->pixels(picture_file("PNG", {20, 10}))));
        EXPECT_FALSE(result(each->for_page({drawing(""), "image/svg+xml"})));
    }
}

TEST_F(PainterTest, ItsProgramMayStandStillOrEndAtAnyTime) {
    // Linux lists here the children of one thread, in this case the main thread, whose id equals
    // the process id.
    auto children = [] {
        std::ifstream file("/proc/self/task/" + std::to_string(::getpid()) + "/children");
        return std::vector<pid_t>(std::istream_iterator<pid_t>(file), {});
    };
    // A stopped process still exists but does not answer, while a killed one is gone. The second
    // round must paint again and find exactly one child, so the stopped process has to be
    // replaced, not joined by another. The last check after the loop does the same for the killed
    // one.
    for (int signal : {SIGSTOP, SIGKILL}) {
        EXPECT_TRUE(result(painter.pixels(picture_file("PNG", {20, 10}))));
        ASSERT_EQ(children().size(), 1);
        ::kill(children()[0], signal);
    }
    EXPECT_TRUE(result(painter.pixels(picture_file("PNG", {20, 10}))));
}

}  // namespace
}  // namespace kq
