/*
 * Captures a made-up screen in real time and reads the result back through real WebSockets, as a
 * page would. A test starts a capture, takes an id and an address from the answer, and opens that
 * address with fetch; the screen begins to run once a page is connected. The test then makes the
 * screen show, play, hide or close, and checks the sizes of the messages that next returns. Events
 * for the pages collect in told.
 */
#include "features/media/captures.h"

#include "platform/made_up_screen.h"
#include "support/browser_socket.h"
#include "support/real_time.h"

namespace kq {
namespace {

using testing::ElementsAre;

// A page that receives captured pictures and sound over a WebSocket.
struct CapturesTest : RealTimeTest {
    Events events;
    std::vector<IpcEvent> told;
    std::shared_ptr<MadeUpScreen> screen = std::make_shared<MadeUpScreen>();
    // Uses runtime, events and screen, so it stands after them: members are built in the order of
    // their declaration and destroyed in reverse.
    Captures captures{runtime, events, screen, "kq://app"};

    CapturesTest() {
        events.connect([this](IpcEvent event) { told.push_back(std::move(event)); });
    }
    // Connects to the address of a capture. Returns nullopt if the server refuses.
    Task<std::optional<BrowserSocket>> fetch(std::string address, std::string origin = "kq://app") {
        // The port follows the last colon, because the first one belongs to the scheme. So the
        // path must contain no colon. The 5 characters skipped below are the scheme with its colon
        // and two slashes.
        auto colon = address.rfind(':'), slash = address.find('/', colon);
        auto port = std::uint16_t(std::stoi(address.substr(colon + 1, slash - colon)));
        BrowserSocket socket(runtime);
        CO_TRY(co_await socket.open(port, address.substr(5, slash - 5), address.substr(slash),
                                    {{"Origin", origin}}));
        co_return std::move(socket);
    }
    // Returns the size of the next message; 0 = the server has closed the connection.
    boost::asio::awaitable<std::size_t> next(BrowserSocket& socket) {
        auto message = co_await socket.next();
        co_return message ? message->bytes.size() : 0;
    }
};

TEST_F(CapturesTest, BeginThoughOthersKeepManyConnectionsOpen) {
    run([&]() -> Task<> {
        auto started = CO_TRY(co_await captures.start({{"sourceId", "screen:0:0"}}, "main", Scope()));
        auto address = text_at(started, "address");
        const std::string host = address.substr(5, address.find('/', 5) - 5);
        std::vector<TcpStream> held;
        // Each connection sends the head of a request that promises 9 bytes and then withholds
        // them, so the server can't finish with it. held keeps all 230 open while the page asks
        // for its capture.
        for (int i = 0; i < 230; ++i) {
            auto end = runtime.now() + seconds(5);
            held.push_back(CO_TRY(co_await TcpStream::connect(runtime, host, end)));
            CO_TRY(co_await held.back().write("POST / HTTP/1.1\r\nContent-Length: 9\r\n\r\n", end));
        }
        EXPECT_TRUE(co_await fetch(address));
        co_return Result<>();
    });
}

TEST_F(CapturesTest, BeginWithTheirPageAndEndWithIt) {
    run([&]() -> Task<> {
        // Nobody fetches this capture. It takes id 1, so the next one gets id 2, and the last
        // lines of the test wait for it to end as stalled.
        auto forgotten = CO_TRY(co_await captures.start({{"sourceId", "screen:0:0"}}, "other", Scope()));
        auto started = CO_TRY(co_await captures.start({{"sourceId", "screen:0:0"},
                                                       {"maxWidth", 32.9},
                                                       {"maxHeight", "800"},
                                                       {"fps", 500},
                                                       {"audio", true}},
                                                      "main", Scope()));
        EXPECT_EQ(started["audio"], true);
        EXPECT_EQ(started["id"], 2);
        // maxWidth 32.9 is cut to 32. Without limits the screen is 64 by 32, so half the width
        // also halves the height to 16, and a maxHeight of 800 changes nothing.
        EXPECT_EQ(started["width"], 32);
        EXPECT_EQ(started["height"], 16);
        auto address = text_at(started, "address");
        // Neither a foreign origin nor a changed address starts the screen or uses up the one
        // connection that the capture accepts.
        EXPECT_FALSE(co_await fetch(address, "https://example.org"));
        EXPECT_FALSE(co_await fetch(address + "0"));
        EXPECT_EQ(screen->running, 0);
        auto page = CO_TRY(co_await fetch(address));
        EXPECT_FALSE(co_await fetch(address)) << "one page only";
        co_await until([&] { return screen->running == 1; });
        EXPECT_EQ(screen->pictures_per_second, 120);
        screen->show(7);
        // That is 24 + 768 = 792 bytes, with one and a half bytes for each of the 512 pixels. A
        // sound message has 24 + 7680 = 7704, so the size alone shows which kind arrived.
        EXPECT_EQ(co_await next(*page), 24 + 32 * 16 * 3 / 2);
        screen->play(0.5);
        EXPECT_EQ(co_await next(*page), 24 + 2 * 960 * 4);
        captures.end_sound(started["id"]);
        co_await runtime.sleep_for(milliseconds(50));
        // The sound is played before the picture, yet the next message has the size of a picture.
        // So no sound is sent after end_sound, which had the pause above to take effect.
        screen->play(0.5);
        screen->show(8);
        EXPECT_EQ(co_await next(*page), 24 + 32 * 16 * 3 / 2);
        screen->hide(true);
        co_await until([&] { return !told.empty(); });
        EXPECT_EQ(told[0].channel, "media:on-native-capture-hidden");

        page.reset();
        co_await until([&] { return screen->running == 0; });
        EXPECT_EQ(told.size(), 1u) << "it knows that itself";
        co_await until([&] { return told.size() == 2; });
        EXPECT_EQ(told[1].window, "other");
        EXPECT_EQ(told[1].args, Json::array({{{"id", 1}, {"reason", "stalled"}}})) << "nobody has fetched it";
        co_return Result<>();
    });
}

TEST_F(CapturesTest, EndWhenTheyAreToldTo) {
    run([&]() -> Task<> {
        EXPECT_EQ((co_await captures.start({{"sourceId", ""}}, "main", Scope())).error().text,
                  "Keine Bildschirmquelle ausgewählt");
        EXPECT_EQ((co_await captures.start({{"sourceId", "screen:9:0"}}, "main", Scope())).error().text,
                  "Bildschirm nicht gefunden");
        std::vector<std::optional<BrowserSocket>> pages;
        std::vector<std::uint64_t> ids;
        for (auto window : {"main", "closing", "main"}) {
            auto started = CO_TRY(co_await captures.start({{"sourceId", "window:5:0"}}, window, Scope()));
            ids.push_back(started["id"]);
            pages.push_back(CO_TRY(co_await fetch(text_at(started, "address"))));
            co_await until([&] { return screen->running == int(pages.size()); });
        }
        CO_TRY(co_await captures.end(ids[0], capture_end::stopped));
        EXPECT_EQ(screen->running, 2) << "it has ended when the answer is there";
        EXPECT_EQ(co_await next(*pages[0]), 0u);
        // Ending a capture that has already ended is no error, and neither of the two calls tells
        // the pages anything.
        CO_TRY(co_await captures.end(ids[0], capture_end::stopped));
        EXPECT_TRUE(told.empty());

        Scope window;
        captures.end_with(ids[1], window, capture_end::window_closed);
        window.end();
        co_await until([&] { return !told.empty(); });
        EXPECT_EQ(told[0].args[0]["reason"], "window-closed");
        EXPECT_EQ(co_await next(*pages[1]), 0u);
        screen->close(CaptureEnd::source_closed);
        co_await until([&] { return told.size() == 2; });
        EXPECT_EQ(told[1].args, Json::array({{{"id", ids[2]}, {"reason", "source-closed"}}}));
        EXPECT_EQ(screen->running, 0);
        co_return Result<>();
    });
}

TEST_F(CapturesTest, TakeThePlaceOfAnotherWithoutAPauseInTheSound) {
    run([&]() -> Task<> {
        std::vector<BrowserSocket> pages;
        // The pages stay in the vector, so the first capture still runs while the second starts.
        // The second plays loudness 0 and must still send a sound message: silence is sent like
        // other sound.
        for (float loudness : {0.5f, 0.0f}) {
            auto started = CO_TRY(
                co_await captures.start({{"sourceId", "screen:0:0"}, {"audio", true}}, "main", Scope()));
            pages.push_back(*CO_TRY(co_await fetch(text_at(started, "address"))));
            co_await until([&] { return screen->running == int(pages.size()); });
            screen->show(7);
            EXPECT_EQ(co_await next(pages.back()), 24 + 64 * 32 * 3 / 2);
            screen->play(loudness);
            EXPECT_EQ(co_await next(pages.back()), 24 + 2 * 960 * 4);
        }
        co_return Result<>();
    });
}

TEST_F(CapturesTest, HearsWhatAPagePlays) {
    run([&]() -> Task<> {
        std::mutex lock;
        std::vector<float> heard;
        auto address = CO_TRY(captures.receive_sound([&](std::span<const float> pairs) {
            std::lock_guard guard(lock);
            heard.assign(pairs.begin(), pairs.end());
        }));
        EXPECT_FALSE(co_await fetch(address, "https://example.org"));
        auto page = CO_TRY(co_await fetch(address));
        EXPECT_FALSE(co_await fetch(address));
        // The sound is stereo, but the last sample has no second channel. So the program drops that sample.
        std::vector<float> sound{1, -1, 0.5, 0.25, 9};
        co_await page->send(
            {.bytes = std::string(reinterpret_cast<char*>(sound.data()), sound.size() * sizeof(float))});
        // The temporary guard lives until the end of the whole return expression, so heard is read
        // under the lock.
        co_await until([&] { return std::lock_guard(lock), !heard.empty(); });
        EXPECT_THAT(heard, ElementsAre(1, -1, 0.5, 0.25));
        co_return Result<>();
    });
}

}  // namespace
}  // namespace kq
