/*
 * Tests the desktop capture system against a PipeWire server that runs in a temporary folder, with
 * a fake portal on the session bus in place of the desktop. The fixture starts the server and
 * points the environment at it, so everything that connects must be created after SetUp. One fake
 * feeds pictures into PipeWire; the other answers the portal's calls and names that stream's node
 * as the user's choice. The test steers both through atomics, because each fake works on threads
 * of its own, and checks what the capture callbacks report.
 */
#include <gmock/gmock.h>
#include <pipewire/pipewire.h>
#include <signal.h>
#include <spa/param/video/format-utils.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <optional>
#include <span>
#include <thread>

#include "base/build_info.h"
#include "platform/capture.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// The object path is also the prefix of the request paths from which the portal sends its
// responses.
constexpr const char *object = "/org/freedesktop/portal/desktop",
                     *screens = "org.freedesktop.portal.ScreenCast";
constexpr int width = 320, height = 200;  // the initial size

// A fake screen that PipeWire delivers 60 times a second.
class MadeUpDesktop {
  public:
    // The loop stays locked until the stream is connected, so no callback can run on a half-built
    // object. The ticks thread comes last because it uses both the loop and the stream.
    MadeUpDesktop() {
        pw_init(nullptr, nullptr);
        loop = pw_thread_loop_new("test-screen", nullptr);
        pw_thread_loop_lock(loop);
        // Static, because PipeWire keeps a pointer to this table for as long as the stream lives.
        static constexpr pw_stream_events handlers{
            .version = PW_VERSION_STREAM_EVENTS,
            .param_changed =
                [](void* self, std::uint32_t id, const spa_pod* format) {
                    // PipeWire also calls this with a null format when the format is cleared, and
                    // for other parameters. Buffers can only be sized once a format is agreed.
                    if (id == SPA_PARAM_Format && format) static_cast<MadeUpDesktop*>(self)->offer_buffers();
                },
            .process = [](void* self) { static_cast<MadeUpDesktop*>(self)->draw(); }};
        stream = pw_stream_new_simple(pw_thread_loop_get_loop(loop), "screen",
                                      pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source", nullptr),
                                      &handlers, this);
        std::uint8_t memory[512];
        auto* format = format_in(memory);
        // As a driver, the stream sets the pace itself: a picture is due when the ticks thread
        // triggers one.
        pw_stream_connect(stream, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                          pw_stream_flags(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS), &format, 1);
        pw_thread_loop_start(loop);
        pw_thread_loop_unlock(loop);
        // One tick every 16 ms gives at most 62 pictures a second, about twice the 30 that the
        // test requests, so the capture has to leave some out. The sleep is outside the lock, or
        // the loop's own thread could hardly run.
        ticks = std::jthread([this](std::stop_token stop) {
            while (!stop.stop_requested()) {
                std::this_thread::sleep_for(16ms);
                pw_thread_loop_lock(loop);
                if (pw_stream_get_state(stream, nullptr) == PW_STREAM_STATE_STREAMING && !stands_still)
                    pw_stream_trigger_process(stream);
                pw_thread_loop_unlock(loop);
            }
        });
    }
    ~MadeUpDesktop() {
        // Assigning an empty jthread requests the stop and joins. This must happen before the
        // stream is destroyed, and without the lock, because the thread may be waiting for that
        // lock.
        ticks = {};
        pw_thread_loop_lock(loop);
        pw_stream_destroy(stream);
        pw_thread_loop_unlock(loop);
        // The loop must be stopped unlocked, since its thread needs the lock to finish.
        pw_thread_loop_stop(loop);
        pw_thread_loop_destroy(loop);
    }

    // The server assigns the id some time after the connection, so this polls for up to 500 * 10
    // ms = 5 s and then returns 0. The lock is free during the sleep so that the loop can receive
    // the id.
    std::uint32_t node() {
        for (int i = 0; i < 500; ++i) {
            pw_thread_loop_lock(loop);
            auto id = pw_stream_get_node_id(stream);
            pw_thread_loop_unlock(loop);
            if (id != SPA_ID_INVALID) return id;
            std::this_thread::sleep_for(10ms);
        }
        return 0;
    }
    // Changes the size, like a user who resizes the window. PipeWire then allocates new buffers.
    void resize(int wide, int high) {
        pw_thread_loop_lock(loop);
        // The loop's thread reads the size in draw and offer_buffers, so it may only change under
        // the lock.
        size = {std::uint32_t(wide), std::uint32_t(high)};
        std::uint8_t memory[512];
        auto* format = format_in(memory);
        // Once the new format is agreed, param_changed calls offer_buffers, which then uses the
        // new size.
        pw_stream_update_params(stream, &format, 1);
        pw_thread_loop_unlock(loop);
    }
    // Stops the pictures but keeps the stream connected, so the capture sees a source that exists
    // and sends nothing.
    std::atomic<bool> stands_still = false;

  private:
    // The result points into the caller's memory, which must outlive its use. It offers exactly
    // one size rather than a range, so the other side cannot choose a different one.
    const spa_pod* format_in(std::span<std::uint8_t> memory) {
        spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory.data(), std::uint32_t(memory.size()));
        spa_fraction rate{60, 1};
        return static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType,
            SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),
            SPA_FORMAT_VIDEO_format, SPA_POD_Id(SPA_VIDEO_FORMAT_BGRx), SPA_FORMAT_VIDEO_size,
            SPA_POD_Rectangle(&size), SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&rate)));
    }
    // Runs on the loop's thread once a format is set. BGRx takes 4 bytes per pixel, so 320 x 200
    // needs a stride of 1280 and 256000 bytes for each of the 4 buffers.
    void offer_buffers() {
        std::uint8_t memory[512];
        spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof(memory));
        auto* buffers = static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
            SPA_POD_Int(4), SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1), SPA_PARAM_BUFFERS_size,
            SPA_POD_Int(int(4 * size.width * size.height)), SPA_PARAM_BUFFERS_stride,
            SPA_POD_Int(int(4 * size.width))));
        pw_stream_update_params(stream, &buffers, 1);
    }
    void draw() {
        auto* next = pw_stream_dequeue_buffer(stream);
        // No buffer is free while the other side still holds them all; this picture is then left
        // out.
        if (!next) return;
        // Only the chunk's offset, size, stride and flags are filled in. The pixels are not drawn,
        // because the test looks at the number and height of the pictures, not at their content.
        auto& data = next->buffer->datas[0];
        *data.chunk = {0, 4 * size.width * size.height, int(4 * size.width), 0};
        pw_stream_queue_buffer(stream, next);
    }

    pw_thread_loop* loop;
    pw_stream* stream;
    spa_rectangle size{width, height};
    std::jthread ticks;
};

// Replaces the desktop's dialog for screen sharing. It answers as if the user had chosen the fake screen, or
// nothing.
class FakePortal {
  public:
    // The objects are added before the name is requested, so whoever sees the name also finds the
    // methods. Once the thread runs, it alone uses the bus, which is not made for concurrent use;
    // the test therefore only sets atomics.
    FakePortal(std::uint32_t node, std::string pipewire) : node(node), pipewire(std::move(pipewire)) {
        EXPECT_GE(sd_bus_open_user(&bus), 0);
        EXPECT_GE(sd_bus_add_object_vtable(bus, nullptr, object, screens, methods, this), 0);
        EXPECT_GE(sd_bus_add_object_vtable(bus, nullptr, object, "org.freedesktop.host.portal.Registry",
                                           registry, this),
                  0);
        EXPECT_GE(sd_bus_request_name(bus, "org.freedesktop.portal.Desktop", 0), 0);
        thread = std::jthread([this](std::stop_token stop) {
            while (!stop.stop_requested()) {
                // The exchange clears the flag, so setting it once sends one signal.
                if (closes.exchange(false))
                    sd_bus_emit_signal(bus, session, "org.freedesktop.portal.Session", "Closed", "");
                // Waits at most 10 ms, so that a stop or a new flag is soon noticed even when no
                // message arrives.
                if (sd_bus_process(bus, nullptr) == 0) sd_bus_wait(bus, 10'000);
            }
        });
    }
    ~FakePortal() {
        // Joins the thread before the bus it uses is closed.
        thread = {};
        sd_bus_flush_close_unref(bus);
    }
    // The response code for Start: 0 means that the user has chosen, 1 that the user has
    // cancelled.
    std::atomic<std::uint32_t> refusal = 0;
    std::atomic<bool> closes = false;
    std::atomic<bool> ends = false;  // while the user is choosing

  private:
    static constexpr const char* session = "/org/freedesktop/portal/desktop/session/kq";

    static int modes(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void*,
                     sd_bus_error*) {
        return sd_bus_message_append(reply, "u", 3);
    }
    // Reads the options from the message's current position, so the caller must first skip the
    // arguments before them. Other values have to be skipped explicitly, because sd-bus cannot
    // leave a container that still has unread content. Without a token the result is empty.
    static std::string token_in(sd_bus_message* call) {
        std::string found;
        sd_bus_message_enter_container(call, 'a', "{sv}");
        while (sd_bus_message_enter_container(call, 'e', "sv") > 0) {
            const char *key = "", *text = "";
            sd_bus_message_read(call, "s", &key);
            if (std::string_view(key) == "handle_token")
                sd_bus_message_read(call, "v", "s", &text);
            else
                sd_bus_message_skip(call, "v");
            if (*text) found = text;
            sd_bus_message_exit_container(call);
        }
        sd_bus_message_exit_container(call);
        return found;
    }
    // A portal call has two answers: the reply names a request object, and the result follows as
    // that object's Response signal. The token "t" gives
    // /org/freedesktop/portal/desktop/request/1_1/t.
    int answer(sd_bus_message* call, bool has_streams) {
        auto request = std::string(object) + "/request/1_1/" + token_in(call);
        sd_bus_reply_method_return(call, "o", request.c_str());
        sd_bus_message* signal = nullptr;
        sd_bus_message_new_signal(bus, &signal, request.c_str(), "org.freedesktop.portal.Request",
                                  "Response");
        // Only Start can be refused; the steps before it always report success.
        sd_bus_message_append(signal, "u", has_streams ? refusal.load() : 0);
        // The size stays 320 x 200 even after resize, so the stream itself must tell the capture
        // about a new one.
        if (has_streams)
            sd_bus_message_append(signal, "a{sv}", 1, "streams", "a(ua{sv})", 1, node, 1, "size", "(ii)",
                                  width, height);
        else
            sd_bus_message_append(signal, "a{sv}", 1, "session_handle", "s", session);
        sd_bus_send(bus, signal, nullptr);
        sd_bus_message_unref(signal);
        return 1;
    }
    static int know(sd_bus_message* call, void* self, sd_bus_error*) {
        const char* name = "";
        sd_bus_message_read(call, "s", &name);
        static_cast<FakePortal*>(self)->asker = name;
        return sd_bus_reply_method_return(call, "");
    }
    // The program must have introduced itself through Register before it asks for a session.
    static int create(sd_bus_message* call, void* self, sd_bus_error*) {
        EXPECT_EQ(static_cast<FakePortal*>(self)->asker, program_identifier) << "the user would not read it";
        return static_cast<FakePortal*>(self)->answer(call, false);
    }
    static int select(sd_bus_message* call, void* self, sd_bus_error*) {
        sd_bus_message_skip(call, "o");
        return static_cast<FakePortal*>(self)->answer(call, false);
    }
    static int start(sd_bus_message* call, void* self, sd_bus_error*) {
        // Skips the session and the parent window, so that the options are next for token_in.
        sd_bus_message_skip(call, "os");
        auto& portal = *static_cast<FakePortal*>(self);
        // With ends set, the call gets its request path but no Response ever follows, and the
        // portal's name disappears, as if the portal had died while its dialog was open.
        if (!portal.ends) return portal.answer(call, true);
        sd_bus_reply_method_return(call, "o", "/org/freedesktop/portal/desktop/request/1_1/lost");
        return sd_bus_release_name(portal.bus, "org.freedesktop.portal.Desktop");
    }
    static int open(sd_bus_message* call, void* self, sd_bus_error*) {
        sockaddr_un address{AF_UNIX, {}};
        // The address starts zeroed and its last byte is never written, so the path stays
        // terminated.
        static_cast<FakePortal*>(self)->pipewire.copy(address.sun_path, sizeof(address.sun_path) - 1);
        int file = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        EXPECT_EQ(::connect(file, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
        // The message holds its own duplicate of the descriptor, so this one can be closed right
        // after.
        int done = sd_bus_reply_method_return(call, "h", file);
        ::close(file);
        return done;
    }
    // The signatures decide what each handler has to read or skip, and in which order, before it
    // reaches the options.
    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("CreateSession", "a{sv}", "o", create, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("SelectSources", "oa{sv}", "o", select, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("Start", "osa{sv}", "o", start, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("OpenPipeWireRemote", "oa{sv}", "h", open, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_PROPERTY("AvailableCursorModes", "u", modes, 0, SD_BUS_VTABLE_PROPERTY_CONST),
        SD_BUS_VTABLE_END};

    static constexpr sd_bus_vtable registry[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("Register", "sa{sv}", "", know, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};

    const std::uint32_t node;
    const std::string pipewire;
    // Written by know and read by create, both on the portal's thread, so it needs no lock.
    std::string asker;
    sd_bus* bus = nullptr;
    std::jthread thread;
};

struct DesktopCaptureTest : testing::Test {
    TemporaryFolder folder;
    pid_t server = 0;

    void SetUp() override {
        server = ::fork();
        // The child never returns into the test program: if the script cannot be executed, _exit
        // ends it without running the parent's exit handlers.
        if (server == 0) {
            ::setenv("KQ_SOUND", "pipewire", 1);
            ::execl("scripts/sound-server", "scripts/sound-server", folder.path.c_str(), nullptr);
            ::_exit(127);
        }
        // The fakes and the capture system find the server through these variables, so they are
        // set before any of them connects.
        auto place = folder.path.string();
        ::setenv("XDG_RUNTIME_DIR", place.c_str(), 1);
        ::setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + place + "/bus").c_str(), 1);
        // Waits up to 1000 * 10 ms = 10 s for this socket as the sign that the server is up.
        for (int i = 0; i < 1000 && !std::filesystem::exists(folder.path / "pulse/native"); ++i)
            std::this_thread::sleep_for(10ms);
    }
    // Waiting for the child ensures that it has ended before the folder is removed.
    void TearDown() override {
        ::kill(server, SIGTERM);
        ::waitpid(server, nullptr, 0);
    }
};

TEST_F(DesktopCaptureTest, ShowsWhatTheUserHasChosen) {
    // Optional, so that the screen can disappear in the middle of the test.
    std::optional<MadeUpDesktop> desktop(std::in_place);
    FakePortal portal(desktop->node(), folder.path / "pipewire-0");
    auto system = make_desktop_capture_system();
    EXPECT_EQ(system->sources({}).size(), 1u);
    portal.refusal = 1;
    EXPECT_EQ(system->open({}, {}).error().text, "Keine Bildschirmquelle ausgewählt");
    portal.refusal = 0;

    // Guards the three variables below, which the capture's callbacks change on other threads.
    std::mutex lock;
    std::condition_variable arrived;
    int pictures = 0, high = 0;
    std::vector<CaptureEnd> ends;
    // Opens and starts a new capture that reports into the shared variables. In "capture =
    // watch()" the new capture is already running before the old one is replaced.
    auto watch = [&] {
        auto capture = *system->open({}, {});
        EXPECT_EQ(capture->width(), width);
        auto tell = [&](auto change) {
            std::lock_guard guard(lock);
            change();
            arrived.notify_all();
        };
        // The callbacks run after watch has returned, so they hold a copy of tell. The references
        // inside it lead to variables of the test, which live longer.
        capture->start(
            30, {.frame = [=, &pictures, &high](Pixels pixels,
                                                auto) { tell([&] { ++pictures, high = pixels.height; }); },
                 .hidden = {},
                 .closed = [=, &ends](CaptureEnd end) { tell([&] { ends.push_back(end); }); }});
        return capture;
    };
    // The condition runs under the lock and may read the shared variables. The result is false if
    // it does not hold within 10 s.
    auto wait_for = [&](auto condition) {
        std::unique_lock guard(lock);
        return arrived.wait_for(guard, 10s, condition);
    };
    auto capture = watch();
    ASSERT_TRUE(wait_for([&] { return high == height; }));
    // The guard is a temporary that lives until the end of the full expression, so pictures is
    // read under the lock.
    auto before = (std::lock_guard(lock), pictures);
    std::this_thread::sleep_for(1s);
    // At 30 a second, one second brings about 30 pictures, and one more may fall on the edge. The
    // lower limit is generous for slow machines.
    EXPECT_THAT((std::lock_guard(lock), pictures - before), testing::AllOf(testing::Gt(10), testing::Le(31)));
    // Thirty sizes from 640 x 10 to 640 x 300 follow each other quickly. The capture need not show
    // each of them, but it must arrive at the last.
    for (int rows = 1; rows <= 30; ++rows) {
        desktop->resize(640, 10 * rows);
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_TRUE(wait_for([&] { return high == 300; }));
    desktop->stands_still = true;
    // Lets pictures that are already on their way arrive before the count is taken.
    std::this_thread::sleep_for(100ms);
    before = (std::lock_guard(lock), pictures);
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ((std::lock_guard(lock), pictures), before);

    portal.closes = true;  // the user stops the screen share with the desktop's own button
    EXPECT_TRUE(wait_for([&] { return ends == std::vector{CaptureEnd::source_closed}; }));

    ends.clear();
    // The source still stands still here, so the capture must give up by itself and report a
    // failure, not a closed source.
    capture = watch();  // the screen never sends a picture
    EXPECT_TRUE(wait_for([&] { return ends == std::vector{CaptureEnd::failed}; }));

    ends.clear();
    desktop->stands_still = false;
    before = pictures;
    capture = watch();
    // A picture must arrive first, so that the next step tests the loss of a running source and
    // not a failed start.
    ASSERT_TRUE(wait_for([&] { return pictures > before; }));
    desktop.reset();  // the screen disappears, and PipeWire does not report it
    EXPECT_TRUE(wait_for([&] { return ends == std::vector{CaptureEnd::source_closed}; }));

    // No Response will come, so open has to notice that the portal's name is gone instead of
    // waiting for the user.
    portal.ends = true;
    EXPECT_EQ(system->open({}, {}).error().text, "Der Desktop konnte das Bild nicht übergeben");
}

}  // namespace
}  // namespace kq
