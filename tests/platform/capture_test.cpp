/*
 * Tests the capture of X11 screens and windows. Painter opens and fills windows, and a capture
 * started by watch() answers from another thread through callbacks, which copy each frame into
 * `pictures` and note each change of state in `news`. The test thread shares both lists under
 * `lock`, and `arrived` wakes it when something is added. So a test paints, waits for a colour or
 * an event, and then checks what came.
 */
#include "platform/capture.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <mutex>
#include <ranges>
#include <thread>

#include "platform/own_screen.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Written as 0xRRGGBB, which is also what colour_at() returns.
constexpr std::uint32_t red = 0xff0000, blue = 0x0000ff, green = 0x00ff00, black = 0;

// Bytes are stored as blue, green, red and a fourth that is ignored here: 0, 0, 255 gives
// 0xff0000. A point beyond the right or bottom edge gives a value that equals none of the test
// colours, so a wait goes on while the picture is still too small.
std::uint32_t colour_at(const Image& image, int x, int y) {
    if (x >= image.width || y >= image.height) return 0xdeadbeef;
    auto* point = &image.bytes[4 * std::size_t(y * image.width + x)];
    return std::uint32_t(point[0] | point[1] << 8 | point[2] << 16);
}

// Goes row by row because the stride may differ from 4 * width. The result has no gaps between
// rows, which colour_at() relies on.
Image copy(Pixels pixels) {
    Image image{pixels.width, pixels.height, {}};
    for (int row = 0; row < pixels.height; ++row) {
        auto* first = pixels.first + std::ptrdiff_t(row) * pixels.stride;
        image.bytes.insert(image.bytes.end(), first, first + 4 * pixels.width);
    }
    return image;
}

// Windows that only change when the test paints them, like the windows of most programs.
struct Painter : ScreenClient {
    xcb_window_t open(int x, int y, int width, int height, std::uint32_t colour) {
        auto window = xcb_generate_id(connection);
        // With an empty value mask the window has no background, so the server does not fill it
        // when it is mapped. Its colour comes from paint().
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, root, std::int16_t(x), std::int16_t(y),
                          std::uint16_t(width), std::uint16_t(height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                          XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_map_window(connection, window);
        paint(window, colour);
        return window;
    }
    void paint(xcb_window_t window, std::uint32_t colour) {
        auto pen = xcb_generate_id(connection);
        xcb_create_gc(connection, pen, window, XCB_GC_FOREGROUND, &colour);
        // Larger than the windows used here; the server clips the rectangle to the window, so
        // paint() needs no size and still works after a resize.
        xcb_rectangle_t all{0, 0, 2000, 2000};
        xcb_poly_fill_rectangle(connection, window, pen, 1, &all);
        xcb_free_gc(connection, pen);
        finish();
    }
    void use_arrow(xcb_window_t window) {
        auto font = xcb_generate_id(connection), arrow = xcb_generate_id(connection);
        xcb_open_font(connection, font, 6, "cursor");
        // The two numbers are a glyph and its mask in the X cursor font. The foreground is white,
        // which stands out on a black window.
        xcb_create_glyph_cursor(connection, arrow, font, font, 68, 69, 0xffff, 0xffff, 0xffff, 0, 0, 0);
        xcb_change_window_attributes(connection, window, XCB_CW_CURSOR, &arrow);
        finish();
    }
    // Makes a round trip. The server handles the requests of a connection in order, so once this
    // reply is here it has processed those sent before. Without it, requests could still sit in
    // the local buffer while the test already waits for their effect.
    void finish() {
        std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    }
};

struct CaptureTest : testing::Test {
    // Declared first, so it is constructed before the painter and the capture system and destroyed
    // after them.
    OwnScreen screen;
    Painter painter;
    std::unique_ptr<CaptureSystem> system = make_capture_system();

    std::mutex lock;
    std::condition_variable arrived;
    std::vector<Image> pictures;
    std::vector<std::string> news;
    std::unique_ptr<Capture> capture;  // the last member is destroyed first, which ends the capture

    // Keeps the pointer away from the test windows, because it is part of a screen picture.
    CaptureTest() { move_pointer(1000, 1000); }
    void move_pointer(int x, int y) {
        auto command = "xdotool mousemove " + std::to_string(x) + " " + std::to_string(y);
        ASSERT_EQ(std::system(command.c_str()), 0);
    }

    void watch(CaptureTarget target, unsigned rate = 100) {
        auto opened = system->open(target);
        ASSERT_TRUE(opened) << opened.error().text;
        capture = std::move(*opened);
        auto tell = [this](auto change) {
            std::lock_guard guard(lock);
            change();
            arrived.notify_all();
        };
        // The callbacks hold `tell` by value, since they are still called after watch() has
        // returned. The inner lambdas may refer to the callback's own arguments, because tell()
        // runs them at once.
        capture->start(
            rate,
            {.frame = [=, this](Pixels pixels, auto) { tell([&] { pictures.push_back(copy(pixels)); }); },
             .hidden = [=, this](bool hidden) { tell([&] { news.push_back(hidden ? "hidden" : "shown"); }); },
             .closed = [=, this](CaptureEnd) { tell([&] { news.push_back("closed"); }); }});
    }
    // The condition runs with the lock held, so it can read the lists directly but must not call
    // taken(), which would lock the same mutex again. The result is false if the condition still
    // fails after five seconds.
    bool wait_for(auto condition) {
        std::unique_lock guard(lock);
        return arrived.wait_for(guard, 5s, condition);
    }
    // Looks at the latest picture only, so frames from halfway through a change are passed over.
    bool wait_for_colour(int x, int y, std::uint32_t colour) {
        return wait_for([&] { return !pictures.empty() && colour_at(pictures.back(), x, y) == colour; });
    }
    std::size_t taken() {
        std::lock_guard guard(lock);
        return pictures.size();
    }
    std::size_t pictures_within(std::chrono::milliseconds time) {
        auto before = taken();
        // Sleeps without the lock, so that the callbacks can add pictures meanwhile.
        std::this_thread::sleep_for(time);
        return taken() - before;
    }
};

TEST_F(CaptureTest, ShowsAWindowWithoutWhatLiesOverIt) {
    auto window = painter.open(100, 100, 200, 150, red);
    painter.open(50, 50, 150, 300, blue);  // covers the left half of `window`
    watch({CaptureTarget::window, window});
    EXPECT_EQ(capture->width(), 200);
    EXPECT_EQ(capture->height(), 150);
    ASSERT_TRUE(wait_for_colour(150, 20, red));
    // The blue window covers this point. Its contents are missing until the window is painted
    // again during the capture, so it is black and not blue.
    EXPECT_EQ(colour_at(pictures.back(), 20, 20), black) << "not drawn yet";
    painter.paint(window, green);
    ASSERT_TRUE(wait_for_colour(20, 20, green));
    std::lock_guard guard(lock);
    // Checks the earlier pictures too, as a single frame with the covering window would be wrong.
    for (auto& picture : pictures) EXPECT_NE(colour_at(picture, 20, 20), blue);
}

TEST_F(CaptureTest, FollowsAWindowUntilItCloses) {
    auto window = painter.open(-50, 100, 200, 150, red);
    watch({CaptureTarget::window, window});
    ASSERT_TRUE(wait_for_colour(199, 10, red));
    // Column 0 lies at x = -50, off the screen. The paint before the capture left nothing there to
    // show, so the window is painted once more in the same colour.
    painter.paint(window, red);
    ASSERT_TRUE(wait_for_colour(0, 10, red)) << "beyond the edge of the screen";

    std::uint32_t size[] = {300, 50};
    xcb_configure_window(painter.connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
                         size);
    painter.paint(window, green);
    // This is the last pixel of the new size, 300 by 50. An older picture, 200 wide, has no such
    // point, so the wait cannot end on one.
    ASSERT_TRUE(wait_for_colour(299, 49, green));
    EXPECT_EQ(pictures.back().height, 50);

    xcb_unmap_window(painter.connection, window);
    painter.finish();
    ASSERT_TRUE(wait_for([&] { return !news.empty(); }));
    xcb_map_window(painter.connection, window);
    painter.paint(window, blue);
    ASSERT_TRUE(wait_for_colour(299, 49, blue));
    xcb_destroy_window(painter.connection, window);
    painter.finish();
    ASSERT_TRUE(wait_for([&] { return news.back() == "closed"; }));
    // Sometimes the capture reports "hidden" a second time, just before "closed". So the test only compares
    // the first two events.
    news.resize(2);
    EXPECT_THAT(news, ElementsAre("hidden", "shown"));
    EXPECT_FALSE(system->open({CaptureTarget::window, window}));
}

TEST_F(CaptureTest, LeavesOutTheShadowForAsLongAsThereIsOne) {
    auto window = painter.open(100, 100, 200, 150, red);
    // The property holds the widths of the left, right, top and bottom borders that a program
    // draws around its real window. With 10 on each side, 200 pixels shrink to 180; with 0, the
    // full width has to come back while the capture is running.
    auto draw_shadow = [&](std::uint32_t width) {
        std::uint32_t widths[] = {width, width, width, width};
        constexpr std::string_view name = "_GTK_FRAME_EXTENTS";
        auto atom = std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)>(
            xcb_intern_atom_reply(painter.connection,
                                  xcb_intern_atom(painter.connection, false, name.size(), name.data()),
                                  nullptr),
            std::free);
        xcb_change_property(painter.connection, XCB_PROP_MODE_REPLACE, window, atom->atom, XCB_ATOM_CARDINAL,
                            32, 4, widths);
        painter.finish();
    };
    draw_shadow(10);
    watch({CaptureTarget::window, window});
    EXPECT_EQ(capture->width(), 180);
    auto has_width = [&](int width) {
        return wait_for([&] { return !pictures.empty() && pictures.back().width == width; });
    };
    EXPECT_TRUE(has_width(180));
    draw_shadow(0);
    EXPECT_TRUE(has_width(200));
}

TEST_F(CaptureTest, WaitsForAWindowThatIsMinimised) {
    auto window = painter.open(100, 100, 200, 150, red);
    xcb_unmap_window(painter.connection, window);
    painter.finish();
    // An unmapped window can be opened as well. The capture then reports "hidden" first and
    // delivers pictures once the window is mapped and painted.
    watch({CaptureTarget::window, window});
    ASSERT_TRUE(wait_for([&] { return !news.empty(); }));
    EXPECT_THAT(news, ElementsAre("hidden"));
    xcb_map_window(painter.connection, window);
    painter.paint(window, blue);
    EXPECT_TRUE(wait_for_colour(20, 20, blue));
}

TEST_F(CaptureTest, OutlivesTheWindowManager) {
    auto window = painter.open(100, 100, 200, 150, red);
    watch({CaptureTarget::window, window});
    ASSERT_TRUE(wait_for_colour(190, 140, red));

    // Acts as a window manager and puts the window into a frame that is 20 pixels taller, at
    // offset (0, 20). The picture now shows the whole frame, so the window's point (190, 140) is
    // found at (190, 160).
    auto frame = painter.open(100, 80, 200, 170, green);
    xcb_reparent_window(painter.connection, window, frame, 0, 20);
    painter.paint(window, blue);
    ASSERT_TRUE(wait_for_colour(190, 160, blue));
    EXPECT_EQ(colour_at(pictures.back(), 10, 10), green) << "the title";

    // The user minimizes the window. Its frame shrinks step by step before it disappears. The capture must
    // not show these steps.
    painter.set(window, "WM_STATE", XCB_ATOM_CARDINAL, {3, 0});
    xcb_unmap_window(painter.connection, window);
    painter.finish();
    // The frame may only change after this event. Otherwise a picture of the shrinking frame could
    // be taken before the capture knows that the window is hidden.
    ASSERT_TRUE(wait_for([&] { return news == std::vector<std::string>{"hidden"}; }));
    std::uint32_t strip[] = {50, 20};
    xcb_configure_window(painter.connection, frame, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
                         strip);
    painter.paint(frame, red);
    EXPECT_EQ(pictures_within(200ms), 0u);
    EXPECT_EQ(pictures.back().height, 170);

    // The window must leave the frame first, because destroying a window also destroys its
    // children.
    xcb_reparent_window(painter.connection, window, painter.root, 100, 100);
    xcb_destroy_window(painter.connection, frame);
    // In WM_STATE, 1 stands for a normal window and 3, used above, for a minimised one.
    painter.set(window, "WM_STATE", XCB_ATOM_CARDINAL, {1, 0});
    xcb_map_window(painter.connection, window);
    painter.paint(window, green);
    ASSERT_TRUE(wait_for_colour(190, 140, green));
    EXPECT_EQ(pictures.back().height, 150);
    EXPECT_THAT(news, ElementsAre("hidden", "shown"));
}

TEST_F(CaptureTest, TakesPicturesOnlyOfChangesAndNotTooMany) {
    auto window = painter.open(0, 0, 100, 100, red);
    // At 20 pictures a second, they should be about 50 ms apart.
    watch({CaptureTarget::screen, 0}, 20);
    ASSERT_TRUE(wait_for_colour(10, 10, red));
    EXPECT_EQ(pictures_within(300ms), 0u);

    std::jthread paints([&](std::stop_token stop) {
        // A new shade each time makes each paint a real change. They come far faster than the
        // capture may deliver pictures.
        for (std::uint32_t shade = 1; !stop.stop_requested(); ++shade) {
            painter.paint(window, shade);
            std::this_thread::sleep_for(2ms);
        }
    });
    auto begin = std::chrono::steady_clock::now();
    auto before = taken();
    for (auto more = 1uz; more <= 5; ++more)
        EXPECT_TRUE(wait_for([&] { return pictures.size() >= before + more; }));
    // Five pictures have four gaps between them, about 200 ms if the first one arrives at once.
    // Asking for only 150 ms leaves some room for timing.
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 3 * 50ms) << "20 a second are wanted";
    // The thread has to end first, so that green is certainly the last change. It may come too
    // soon after the previous picture, and then the capture must deliver it later and not drop it.
    paints.request_stop();
    paints.join();
    painter.paint(window, green);
    EXPECT_TRUE(wait_for_colour(10, 10, green)) << "the last change counts, too";

    painter.use_arrow(window);
    painter.paint(window, black);
    ASSERT_TRUE(wait_for_colour(50, 50, black));
    // Nothing is painted after this, so the movement of the pointer alone has to cause a new
    // picture.
    move_pointer(50, 50);
    EXPECT_TRUE(wait_for([&] {
        auto is_black = [&](int place) {
            // Counts through the 100 by 100 pixels row by row: place 250 is x = 50, y = 2.
            return colour_at(pictures.back(), place % 100, place / 100) == black;
        };
        return !std::ranges::all_of(std::views::iota(0, 100 * 100), is_black);
    })) << "the mouse pointer is part of the picture";
}

TEST_F(CaptureTest, TellsScreensApart) {
    auto xrandr = [](const std::string& change) { ASSERT_EQ(std::system(("xrandr " + change).c_str()), 0); };
    // Splits the screen into a monitor 400 wide at x = 0 and one 500 wide at x = 400. The asterisk
    // marks the main monitor and is not part of its name; the quotes keep the shell from expanding
    // it. Point (10, 10) of the main one is thus (410, 10) of the whole screen.
    xrandr("--setmonitor left 400/1x600/1+0+0 none --setmonitor '*right' 500/1x600/1+400+0 none");
    auto in_left = painter.open(0, 0, 50, 50, red), in_right = painter.open(400, 0, 50, 50, green);

    watch({CaptureTarget::screen, 0});
    EXPECT_EQ(capture->width(), 500) << "the main one comes first";
    ASSERT_TRUE(wait_for_colour(10, 10, green));
    painter.paint(in_left, blue);
    EXPECT_EQ(pictures_within(200ms), 0u) << "something moves on the other one";
    painter.paint(in_right, blue);
    EXPECT_TRUE(wait_for_colour(10, 10, blue));
    xrandr("--delmonitor right");
    EXPECT_TRUE(wait_for([&] { return news == std::vector<std::string>{"closed"}; }));
}

TEST_F(CaptureTest, ListsWhatThereIs) {
    auto open = [&](int x, const char* title, std::uint32_t colour) {
        auto window = painter.open(x, 0, 40, 30, colour);
        painter.set(window, "_NET_WM_NAME", XCB_ATOM_STRING, title);
        return window;
    };
    auto atom = [&](const char* name) {
        std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> reply(
            xcb_intern_atom_reply(
                painter.connection,
                xcb_intern_atom(painter.connection, false, std::uint16_t(strlen(name)), name), nullptr),
            &std::free);
        return reply->atom;
    };
    auto below = open(0, "Below", red);
    // This window and the next three must not be listed: a blank title, a window of this very
    // process, a panel and a minimised window.
    open(100, "  ", red);
    auto own = open(100, "Our own", red);
    painter.set(own, "_NET_WM_PID", XCB_ATOM_CARDINAL, {std::uint32_t(::getpid())});
    auto panel = open(100, "Panel", red);
    painter.set(panel, "_NET_WM_WINDOW_TYPE", XCB_ATOM_ATOM, {atom("_NET_WM_WINDOW_TYPE_DOCK")});
    auto minimised = open(100, "Minimised", red);
    xcb_unmap_window(painter.connection, minimised);
    auto top = open(10, "Über", blue);
    // The property holds two icons in a row, each as width, height and pixels: 1 by 1 with the
    // value 7, then 40 by 1 filled with 9. The first one is expected below.
    std::vector<std::uint32_t> icons{1, 1, 7, 40, 1};
    icons.resize(icons.size() + 40, 9);
    painter.set(top, "_NET_WM_ICON", XCB_ATOM_CARDINAL, icons);

    auto found = system->sources(copy);
    std::vector<std::string> titles;
    for (auto& source : found) titles.push_back(source.title);
    // The screen comes first and has no title. The windows follow from top to bottom, so the one
    // opened last leads.
    ASSERT_THAT(titles, ElementsAre("", "Über", "Below"));
    EXPECT_EQ(found[0].target, (CaptureTarget{CaptureTarget::screen, 0}));
    EXPECT_EQ(found[2].target, (CaptureTarget{CaptureTarget::window, below}));
    // "Über" covers x from 10 to 49 and "Below" from 0 to 39. At x = 15 the screen therefore shows
    // blue, while the picture of "Below" has a gap there.
    EXPECT_EQ(colour_at(found[0].picture, 15, 5), blue);
    EXPECT_EQ(colour_at(found[2].picture, 5, 5), red);
    EXPECT_EQ(colour_at(found[2].picture, 15, 5), black) << "never what lies over it";
    EXPECT_EQ(found[1].icon.width, 1);
    EXPECT_EQ(colour_at(found[1].icon, 0, 0), 7u);
    // Without a function to receive pixels, the sources are still listed but their pictures stay
    // empty.
    EXPECT_EQ(system->sources({}).at(1).picture.width, 0);
}

TEST_F(CaptureTest, ListsOlderPrograms) {
    auto window = painter.open(0, 0, 40, 30, red);
    // The STRING type means Latin-1, where the byte fc is "ü", and the title has to come out as
    // UTF-8. The escape ends by itself because "l" is no hex digit.
    painter.set(window, "WM_NAME", XCB_ATOM_STRING, "M\xfcller");
    // Draws a pixmap of two pixels. A graphics context only works with drawables of the depth it
    // was made for, so each picture gets a new one.
    auto draw = [&](std::uint8_t depth, std::uint32_t left, std::uint32_t right) {
        auto picture = xcb_generate_id(painter.connection), pen = xcb_generate_id(painter.connection);
        xcb_create_pixmap(painter.connection, depth, picture, painter.root, 2, 1);
        xcb_create_gc(painter.connection, pen, picture, 0, nullptr);
        for (std::int16_t x : {0, 1}) {
            xcb_change_gc(painter.connection, pen, XCB_GC_FOREGROUND, x == 0 ? &left : &right);
            xcb_rectangle_t point{x, 0, 1, 1};
            xcb_poly_fill_rectangle(painter.connection, picture, pen, 1, &point);
        }
        return picture;
    };
    constexpr std::uint32_t has_picture = 4, has_mask = 32;
    auto icon = [&](std::uint32_t flags, std::uint8_t depth, std::uint32_t left, std::uint32_t right) {
        // The fourth value names the icon and the eighth its mask. The mask is 0 on the left and 1
        // on the right, so only the right pixel is opaque. Entry 0 of the sources is the screen,
        // hence at(1).
        painter.set(window, "WM_HINTS", XCB_ATOM_WM_HINTS,
                    {flags, 0, 0, draw(depth, left, right), 0, 0, 0, draw(1, 0, 1), 0});
        return system->sources({}).at(1).icon.bytes;
    };
    EXPECT_EQ(system->sources({}).at(1).title, "Müller");
    // Bytes are blue, green, red and alpha: red with alpha 0, then green with alpha 255.
    EXPECT_THAT(icon(has_picture | has_mask, 24, red, green), ElementsAre(0, 0, 255, 0, 0, 255, 0, 255));
    // With a depth of 1, 0 becomes white and 1 black. The mask is still named in the property, but
    // without its flag it is ignored and both pixels are opaque.
    EXPECT_THAT(icon(has_picture, 1, 0, 1), ElementsAre(255, 255, 255, 255, 0, 0, 0, 255));
}

}  // namespace
}  // namespace kq
