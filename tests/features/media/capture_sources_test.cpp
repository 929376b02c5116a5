#include "features/media/capture_sources.h"

#include "platform/made_up_screen.h"

namespace kq {
namespace {

TEST(CaptureSources, HaveIdsThatPagesSendBack) {
    const std::pair<const char*, std::optional<CaptureTarget>> cases[] = {
        {"screen:0:0", CaptureTarget{CaptureTarget::screen, 0}},
        {" window:132456:0 ", CaptureTarget{CaptureTarget::window, 132456}},
        {"screen:1", CaptureTarget{CaptureTarget::screen, 1}},
        {"screen: +3 :0", CaptureTarget{CaptureTarget::screen, 3}},
        {"window:-5:0", CaptureTarget{CaptureTarget::window, -5}},
    };
    for (auto& [id, target] : cases) EXPECT_EQ(parse_capture_source_id(id), target) << id;
    for (auto id : {"", "screen", "screen:-1:0", "window:0:0", "screen:1:", "screen:1:x", "screen:1:0:0",
                    "Screen:1:0", "screen :1:0", "screen:4294967296:0"})
        EXPECT_EQ(parse_capture_source_id(id), std::nullopt) << id;
    EXPECT_EQ(capture_source_id({CaptureTarget::window, -5}), "window:-5:0");
}

TEST(CaptureSources, AreListedWithPictures) {
    Image picture{4, 4, std::vector<std::uint8_t>(64, 200)};
    MadeUpScreen screen;
    screen.list = {{{CaptureTarget::screen, 0}, "", picture, {}},
                   {{CaptureTarget::window, 7}, "A window", {}, picture}};
    auto list = list_capture_sources(screen, true);
    EXPECT_EQ(list[0]["label"], "Gesamter Bildschirm");
    EXPECT_TRUE(text_at(list[0], "thumbnail").starts_with("data:image/jpeg;base64,/9j/"));
    EXPECT_TRUE(text_at(list[1], "icon").starts_with("data:image/png;base64,iVBOR"));
    list[1].erase("icon");
    EXPECT_EQ(list[1], (Json{{"id", "window:7:0"}, {"label", "A window"}, {"kind", "window"}}));

    screen.list.insert(screen.list.begin() + 1, {{CaptureTarget::screen, 1}, "", {}, {}});
    EXPECT_EQ(list_capture_sources(screen, false)[1],
              (Json{{"id", "screen:1:0"}, {"label", "Bildschirm 2"}, {"kind", "screen"}}));
}

}  // namespace
}  // namespace kq
