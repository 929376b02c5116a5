#include "features/media/capture_stream.h"

#include <cstring>

#include "platform/made_up_screen.h"

namespace kq {
namespace {

using testing::ElementsAre;

struct Picture {
    std::uint32_t kind, number, width, height;
    std::int64_t microseconds;
    std::string content;
    int grey(int x = 0, int y = 0) const { return std::uint8_t(content.at(std::size_t(y * int(width) + x))); }
};
Picture read(const std::string& message) {
    Picture picture{};
    std::memcpy(&picture, message.data(), 24);
    picture.content = message.substr(24);
    return picture;
}

TEST(PictureMessage, HasASizeThatFits) {
    struct {
        PictureSize picture, largest, result;
    } cases[] = {
        {{2560, 1440}, {1920, 1080}, {1920, 1080}},
        {{1920, 1200}, {1920, 1080}, {1728, 1080}},
        {{1366, 768}, {1920, 1080}, {1366, 768}},
        {{1001, 601}, {1920, 1080}, {1000, 600}},
        {{1921, 1081}, {1920, 1080}, {1918, 1080}},
        {{5000, 10}, {1920, 1080}, {1920, 4}},
        {{0, 1}, {1920, 1080}, {2, 2}},
        {{800, 600}, {0, 0}, {2, 2}},
        {{1280, 1024}, {320, 180}, {224, 180}},
        {{5000, 100}, {320, 180}, {320, 6}},
    };
    for (auto& each : cases)
        EXPECT_EQ(fit_picture(each.picture, each.largest), each.result) << each.picture.width;

    // A picture keeps its size if only one of its sides is longer than allowed, and this side is at most
    // twice as long as allowed.
    const std::pair<PictureSize, PictureSize> shapes[] = {
        {{1920, 1200}, {1920, 1200}}, {{1080, 1920}, {1080, 1920}}, {{2560, 1080}, {2560, 1080}},
        {{2560, 1600}, {1920, 1200}}, {{2560, 1440}, {1920, 1080}}, {{7680, 1080}, {3840, 540}}};
    for (auto& [picture, result] : shapes)
        EXPECT_EQ(fit_picture(picture, PictureLimits{{1920, 1080}, true}), result) << picture.width;

    // The largest pictures must not be too large for the video encoder.
    const std::pair<PictureSize, PictureSize> largest[] = {{{3840, 2400}, {3840, 2400}},
                                                           {{4096, 2160}, {4096, 2160}},
                                                           {{5120, 2160}, {4434, 1870}},
                                                           {{7680, 2160}, {5430, 1526}}};
    for (auto& [picture, result] : largest)
        EXPECT_EQ(fit_picture(picture, PictureLimits{{3840, 2160}, true}), result) << picture.width;
}

// Black and white columns, each a single pixel wide.
Image stripes(int width, int height) {
    Image image{width, height, {}};
    for (int i = 0; i < width * height; ++i)
        image.bytes.insert(image.bytes.end(), 4, std::uint8_t(i % width % 2 ? 255 : 0));
    return image;
}

TEST(PictureMessage, KeepsEveryPointOfAnOddPicture) {
    constexpr int black = 16, white = 235;
    PictureWriter writer{PictureLimits()};
    auto even = read(writer.write(stripes(101, 51).pixels(), {}));
    EXPECT_EQ(even.width, 100);
    EXPECT_EQ(even.height, 50);
    EXPECT_EQ(even.content.size(), 100 * 50 * 3 / 2);
    for (int x = 0; x < 100; ++x) ASSERT_NEAR(even.grey(x, 49), x % 2 ? white : black, 1) << x;

    PictureWriter smaller{PictureLimits{{50, 50}}};
    auto half = read(smaller.write(stripes(100, 50).pixels(), {}, std::string(9999, 'x')));
    EXPECT_EQ(half.width, 50);
    EXPECT_EQ(half.content.size(), 50 * 24 * 3 / 2);
    EXPECT_NEAR(half.grey(25, 10), (black + white) / 2, 2) << "neighbours are mixed, none is dropped";
    EXPECT_EQ(read(smaller.write(stripes(1, 1).pixels(), {})).content.size(), 2 * 2 * 3 / 2);
}

struct CaptureStreamTest : testing::Test {
    Runtime runtime{Runtime::Timing::simulated};
    MadeUpScreen screen;
    std::vector<Picture> sent;
    std::vector<std::string> news;
    std::unique_ptr<CaptureStream> stream = std::make_unique<CaptureStream>(
        runtime, *screen.open({}), PictureLimits(), 30,
        CaptureStream::Callbacks{
            .send = [this](std::string message) { sent.push_back(read(message)); },
            .ended =
                [this](std::string_view reason) {
                    news.emplace_back(reason);
                    stream.reset();
                },
            .hidden = [this](bool hidden) { news.push_back(hidden ? "hidden" : "shown"); }});

    void show(std::uint8_t grey) {
        screen.show(grey);
        runtime.run_for(milliseconds(33));
    }
};

TEST_F(CaptureStreamTest, GivesALatePageTheNewestPicture) {
    for (std::uint8_t grey : {0, 50, 100, 150, 200, 255}) show(grey);
    ASSERT_EQ(sent.size(), 3u);
    stream->confirmed(MessageKind::picture);
    ASSERT_EQ(sent.size(), 4u);
    EXPECT_EQ(sent.back().number, 4);
    EXPECT_NEAR(sent.back().grey(), 235, 1);
    EXPECT_GT(sent.back().microseconds, sent.front().microseconds);
    stream->confirmed(MessageKind::picture);
    EXPECT_EQ(sent.size(), 4u) << "nothing has changed since";

    screen.width = 32;  // the user can change the screen's size at any time
    show(0);
    EXPECT_EQ(sent.back().width, 32);
}

TEST_F(CaptureStreamTest, EndsWhenThePageStopsReading) {
    for (int i = 0; i < 3; ++i) show(0);
    runtime.run_for(seconds(60));
    EXPECT_TRUE(news.empty()) << "nothing was late: the screen stood still";
    show(1);
    runtime.run_for(seconds(5));
    stream->confirmed(MessageKind::picture);
    show(2);
    runtime.run_for(seconds(5));
    EXPECT_TRUE(news.empty());
    runtime.run_for(seconds(1));
    EXPECT_THAT(news, ElementsAre("stalled"));
    EXPECT_EQ(screen.running, 0);
}

TEST_F(CaptureStreamTest, EndsWithItsSource) {
    screen.hide(true);
    screen.close(CaptureEnd::source_closed);
    screen.close(CaptureEnd::failed);
    runtime.run_for(seconds(1));
    EXPECT_THAT(news, ElementsAre("hidden", "source-closed"));
    EXPECT_EQ(screen.running, 0);
}

TEST_F(CaptureStreamTest, DropsSoundThatIsLate) {
    std::vector<float> block(2 * 960, 0.5f);
    for (int i = 0; i < 20; ++i) stream->add_sound(block, Time(milliseconds(20 * i)));
    EXPECT_EQ(sent.size(), 16u);
    stream->confirmed(MessageKind::sound);
    stream->add_sound(block, Time(seconds(1)));
    auto& last = sent.back();
    EXPECT_EQ(std::tuple(last.kind, last.number, last.width, last.height), std::tuple(1u, 17u, 960u, 2u));
    EXPECT_EQ(last.microseconds, 1'000'000);
    EXPECT_EQ(last.content.size(), 7680u);
}

TEST_F(CaptureStreamTest, SendsSoundFromTheFirstThatIsHeard) {
    for (float sample : {0.0f, 0.001f, 0.0f}) stream->add_sound(std::vector{0.0f, sample}, Time());
    EXPECT_EQ(sent.size(), 2u);
}

}  // namespace
}  // namespace kq
