// The real windows, for what the program's own pages cannot bring about: a window for a plugin, files from
// the program's schemes, the tray.

#include "desktop/qt/qt_desktop.h"

#include <brotli/encode.h>
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <QApplication>
#include <QDrag>
#include <QMimeData>
#include <QMouseEvent>
#include <QWidget>
#include <future>

#include "base/files.h"
#include "support/http_server.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

// Whoever shows this page tries every way to the program, and says in the title which of them were open.
constexpr std::string_view page = R"(<script>
  const load = (address) => new Promise((done, failed) => {
    const request = Object.assign(new XMLHttpRequest(), {onload: () => done(request.responseText), onerror: failed});
    request.open('GET', address);
    request.send();
  });
  const ways = {
    request: () => kq.ipc('hello'),
    command: () => kq.shell('hello'),
    refusal: () => kq.ipc('refuse').catch(({ message, kind, code }) => `${message} ${kind} ${code}` === 'No silence 7'),
    event: () => new Promise((heard) => kq.on(({ channel }) => channel === 'news' && heard(true))),
    early: () => new Promise((heard) => kq.on(({ channel }) => channel === 'from before' && heard(true))),
    transport: () => qt.webChannelTransport,
    pages: () => load('kq://app/index.html'),
    sound: () => load('fnm-soundpack://pack/there.wav'),
    missing: () => load('fnm-soundpack://pack/missing.wav'),
  };
  const attempts = Object.entries(ways).map(async ([name, way]) => (await way()) && name);
  addEventListener('dragover', (event) => event.preventDefault());
  addEventListener('drop', (event) => event.preventDefault());
  window.kq?.on(({ channel, args }) => channel === 'files:on-dropped' && (document.title = 'got ' + args[0].paths));
  Promise.allSettled(attempts).then((all) => (document.title = 'open: ' + all.flatMap((each) => each.value || []).join(' ')));
</script>)";

// The tests run on a thread of their own, beside those of the windows and of the runtime.
Runtime runtime;
DesktopCallbacks callbacks;
std::unique_ptr<Desktop> desktop;
PageWorld own{.name = "pages", .origin = std::string(own_origin), .hears = [](auto&) { return true; }};

// What happens on the runtime thread, in words.
class Diary {
  public:
    void note(std::string line) {
        std::lock_guard guard(lock);
        lines.push_back(std::move(line));
        changed.notify_all();
    }
    // The rest of the first line that begins so; waits for it.
    std::optional<std::string> find(std::string_view beginning, milliseconds patience = seconds(30)) {
        std::unique_lock guard(lock);
        auto line = [&] {
            return std::ranges::find_if(lines, [&](auto& each) { return each.starts_with(beginning); });
        };
        if (!changed.wait_for(guard, patience, [&] { return line() != lines.end(); })) return {};
        return line()->substr(beginning.size());
    }

  private:
    std::mutex lock;
    std::condition_variable changed;
    std::vector<std::string> lines;
} diary;

template <class T>
T wait_for(boost::asio::awaitable<T> work) {
    std::promise<T> result;
    runtime.spawn([&]() -> Task<> {
        result.set_value(co_await std::move(work));
        co_return Result<>();
    });
    return result.get_future().get();
}

std::optional<std::string> ways_open_to(WindowOptions window) {
    window.size = {300, 200};
    EXPECT_TRUE(wait_for(desktop->open_window(window)));
    runtime.post([] { desktop->deliver({"news", Json::array()}); });
    return diary.find(window.label + " open:");
}

TEST(QtDesktop, OurPageHasEveryWayToTheProgram) {
    runtime.post([] { desktop->deliver({"from before", Json::array()}); });
    EXPECT_EQ(ways_open_to({.label = "main", .world = own, .page = "index.html"}),
              " request command refusal event early transport pages sound");
}

// A file manager, as far as a drag needs one.
class FileToDrag : public QWidget {
    void mousePressEvent(QMouseEvent*) override {
        auto* drag = new QDrag(this);
        auto* files = new QMimeData;
        files->setUrls({QUrl::fromLocalFile("/home/ann/a song.ogg"), QUrl("https://example.org/")});
        drag->setMimeData(files);
        drag->exec();
    }
};

TEST(QtDesktop, APageGetsThePathsOfFilesThatAreDroppedOnIt) {
    ASSERT_TRUE(wait_for(desktop->open_window({.label = "landing",
                                               .world = own,
                                               .page = "index.html",
                                               .size = {300, 200},
                                               .position = Position{500, 300}})));
    QMetaObject::invokeMethod(qApp, [] {
        auto* file = new FileToDrag;
        file->setAttribute(Qt::WA_DeleteOnClose);
        file->setWindowFlags(Qt::FramelessWindowHint);
        file->setGeometry(100, 300, 100, 100);
        file->show();
    });
    // Nothing tells when the page and the window system are ready for it.
    std::optional<std::string> landed;
    for (int i = 0; i < 30 && !landed; ++i) {
        EXPECT_EQ(std::system("xdotool mousemove 150 350 mousedown 1 sleep 0.2 mousemove 160 360 sleep 0.2 "
                              "mousemove 640 390 sleep 0.2 mousemove 650 400 sleep 0.3 mouseup 1"),
                  0);
        landed = diary.find("landing got ", seconds(1));
    }
    EXPECT_EQ(landed, "/home/ann/a song.ogg");
    runtime.post([] { desktop->close_window("landing"); });
}

TEST(QtDesktop, APluginsWindowHasNone) {
    HttpServer plugin(
        [](auto) { return HttpServer::reply("200 OK", std::string(page), "Content-Type: text/html\r\n"); });
    auto address = fmt::format("http://demo.localhost:{}/", plugin.port);
    for (const char* label : {"plugin-host-1", "plugin-ui-1"}) {
        EXPECT_EQ(ways_open_to({.label = label, .world = {.name = "plugin", .origin = address}, .page = "/"}),
                  "");
        EXPECT_FALSE(diary.find(fmt::format("{} calls", label), {}));
        runtime.post([label] { desktop->close_window(label); });
    }
}

TEST(QtDesktop, TheTrayTellsWhatWasClicked) {
    auto run = [](const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; };
    Tray tray{read_file("ui/public/brand/logo-128.png").value(),
              "Talvori KQ",
              {{"show", "Show"}, {"quit", "Quit"}}};
    EXPECT_FALSE(wait_for(desktop->set_tray("", tray)));

    run("trayer --edge top --align left --widthtype request --height 32 >/dev/null 2>&1 &");  // ends with the
                                                                                              // screen
    for (int i = 0; i < 300 && !wait_for(desktop->set_tray("", tray)); ++i)
        std::this_thread::sleep_for(milliseconds(100));
    // Nothing tells when the icon or its menu have appeared.
    auto repeat = [&](const char* input, const char* until) {
        for (int i = 0; i < 30 && !diary.find(until, seconds(i > 0)); ++i)
            run(fmt::format("xdotool {}", input));
        return diary.find(until, {});
    };
    EXPECT_TRUE(repeat("mousemove 16 16 click 1", "tray clicked"));
    EXPECT_EQ(repeat("click 3 sleep 0.5 key Up Return", "tray chose "), "quit");
}

void keep_diary() {
    auto door = std::make_shared<PageDoor>();
    door->request = door->command = [](IpcRequest request, auto answer) {
        diary.note(request.window + " calls from " + request.world);
        answer(request.channel == "refuse" ? Result<Json>(std::unexpected(Error{"No", 7, "silence"}))
                                           : Json(true));
    };
    door->file = [](FileRequest request, auto answer) {
        answer(request.address.ends_with("/there.wav") ? Result<PageFile>({"RIFF", "audio/wav"})
                                                       : fail("not there"));
    };
    own.door = door;
    callbacks.window_event = [](WindowEvent event) {
        if (event.kind == WindowEvent::Kind::title_changed) diary.note(event.window + " " + event.text);
    };
    callbacks.tray_event = [](TrayEvent event) {
        diary.note(event.kind == TrayEvent::Kind::item_chosen ? "tray chose " + event.item : "tray clicked");
    };
}

std::string packed(std::string_view file) {
    std::size_t size = BrotliEncoderMaxCompressedSize(file.size());
    std::string bytes(size, '\0');
    BrotliEncoderCompress(1, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_TEXT, file.size(),
                          reinterpret_cast<const std::uint8_t*>(file.data()), &size,
                          reinterpret_cast<std::uint8_t*>(bytes.data()));
    return bytes.substr(0, size);
}

}  // namespace
}  // namespace kq

int main(int argc, char** argv) {
    using namespace kq;
    testing::InitGoogleTest(&argc, argv);
    TemporaryFolder home;
    for (const char* name : {"HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
        setenv(name, home.path.c_str(), true);
    setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", true);
    const std::string bytes = packed(page);
    const PackedFile files[] = {{"/index.html", bytes.data(), bytes.data() + bytes.size()}};
    const Assets assets(files);

    keep_diary();
    prepare_desktop();
    QApplication application(argc, argv);
    own.data_folder = home.path / "pages";
    desktop = make_qt_desktop(runtime, callbacks, assets, own.data_folder);
    std::thread runtime_thread([] { runtime.run(); });
    auto tests = std::async(std::launch::async, [] {
        int failed = RUN_ALL_TESTS();
        runtime.post([] { desktop->quit(); });
        return failed;
    });
    application.exec();
    runtime.stop();
    runtime_thread.join();
    desktop.reset();
    return tests.get();
}
