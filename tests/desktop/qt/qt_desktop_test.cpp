// Tests the desktop with real windows. It covers what the program's own pages cannot test: windows of
// plugins, files with the program's URL schemes, and the tray icon.

#include "desktop/qt/qt_desktop.h"

#include <brotli/encode.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QApplication>
#include <QDrag>
#include <QFileDialog>
#include <QMessageBox>
#include <QMimeData>
#include <QMouseEvent>
#include <QTimer>
#include <QWebEngineView>
#include <QWidget>
#include <csignal>
#include <future>

#include "base/files.h"
#include "base/log.h"
#include "support/http_server.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

// while this is true, the simulated network share "silent-share" does not answer
std::atomic<bool> is_share_silent = false;

// This page tries to reach the program in every way. Its title lists the ways that have worked.
constexpr std::string_view page = R"(<script>
  const load = (address) => new Promise((done, failed) => {
    const request = Object.assign(new XMLHttpRequest(), {onload: () => done(request.responseText), onerror: failed});
    request.open('GET', address);
    request.send();
  });
  const hears = (event) => new Promise((done) => {
    kq.on(({ channel }) => channel === event && done(true));
    setTimeout(done, 6000);
  });
  const ways = {
    request: () => kq.ipc('hello'),
    command: () => kq.shell('hello'),
    refusal: () => kq.ipc('refuse').catch(({ message, kind, code }) => `${message} ${kind} ${code}` === 'No silence 7'),
    event: () => hears('news'),
    early: () => hears('from before'),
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

// The tests, the windows and the runtime have a thread each.
Runtime runtime;
DesktopCallbacks callbacks;
std::unique_ptr<Desktop> desktop;
PageWorld own{.name = "pages", .origin = std::string(own_origin), .hears = [](auto&) { return true; }};

// Records events as lines of text, so that a test can wait for them. The events come from the runtime thread.
class Diary {
  public:
    void note(std::string line) {
        std::lock_guard guard(lock);
        lines.push_back(std::move(line));
        changed.notify_all();
    }
    // Waits for a line that begins with this text, and returns the rest of the line.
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

// Some desktops keep dialogs above the other windows. The tree's window must not be one after a start in the
// background, when it appears without the focus.
TEST(QtDesktop, OfWindowsWithoutTheFocusOnlyThoseForAMomentAreDialogs) {
    for (bool stays : {true, false}) {
        const std::string label = stays ? "tree" : "poke";
        ASSERT_TRUE(wait_for(desktop->open_window({.label = label,
                                                   .world = own,
                                                   .page = "index.html",
                                                   .title = label,
                                                   .size = {300, 200},
                                                   .takes_focus = false,
                                                   .minimizable = stays})));
        auto is = [&](const char* type) {
            auto look = fmt::format("xprop -name {} _NET_WM_WINDOW_TYPE 2>&1 | grep -q {}", label, type);
            return std::system(look.c_str()) == 0;
        };
        for (int i = 0; i < 100 && !is("NORMAL"); ++i) std::this_thread::sleep_for(milliseconds(100));
        EXPECT_TRUE(is("NORMAL"));  // all windows have this type, dialogs have both
        EXPECT_EQ(is("DIALOG"), !stays);
        runtime.post([=] { desktop->close_window(label); });
    }
}

// A small window from which the test drags a file. It simulates a file manager or a web page, and is deleted
// after the drag.
class FileToDrag : public QWidget {
  public:
    using End = std::function<void(bool accepted)>;
    FileToDrag(std::string_view file, std::string_view more, End end)
        : path(file), format(more), on_end(std::move(end)) {
        setWindowFlags(Qt::FramelessWindowHint);
        setGeometry(100, 300, 100, 100);
        show();
    }

  private:
    void mousePressEvent(QMouseEvent*) override {
        auto* drag = new QDrag(this);
        auto* files = new QMimeData;
        files->setUrls({QUrl::fromLocalFile(path.c_str()), QUrl("https://example.org/")});
        if (!format.empty()) files->setData(format.c_str(), "file:///home/ann/x");
        drag->setMimeData(files);
        const bool accepted = drag->exec() != Qt::IgnoreAction;
        hide();
        // Keep this window for a second after the drop, because the target may request the file's path late.
        QTimer::singleShot(1000, this, [=, this] {
            on_end(accepted);
            deleteLater();
        });
    }

    std::string path, format;
    End on_end;
};

void drag_onto_page() {
    EXPECT_EQ(std::system("xdotool mousemove 150 350 mousedown 1 sleep 0.2 mousemove 160 360 sleep 0.2 "
                          "mousemove 640 390 sleep 0.2 mousemove 650 400 sleep 0.3 mouseup 1 sleep 0.3"),
              0);
}

// Starts this test's program once more to drag a file onto the page, see `main`. Returns whether the page has
// accepted the file.
bool drag_from_other_program(std::string path, std::string format = "") {
    char name[] = "drag";
    char* arguments[] = {name, path.data(), format.data(), nullptr};
    pid_t program = 0;
    EXPECT_EQ(::posix_spawn(&program, "/proc/self/exe", nullptr, nullptr, arguments, environ), 0);
    int status = 0;
    while (::waitpid(program, &status, WNOHANG) == 0) drag_onto_page();
    return WEXITSTATUS(status) != 0;
}

// A web page can let the user drag a link to any file of this computer. So our page gets the path only if
// another program has provided the file.
TEST(QtDesktop, APageGetsThePathsOfDroppedFilesUnlessAPageHasNamedThem) {
    ASSERT_TRUE(wait_for(desktop->open_window({.label = "landing",
                                               .world = own,
                                               .page = "index.html",
                                               .size = {300, 200},
                                               .position = Position{500, 300}})));
    // The test cannot see when the page is ready for the drop, so it repeats the drag.
    std::optional<std::string> landed;
    for (int i = 0; i < 30 && !landed; ++i) {
        drag_from_other_program("/home/ann/a song.ogg");
        landed = diary.find("landing got ", seconds(1));
    }
    EXPECT_EQ(landed, "/home/ann/a song.ogg");

    for (const char* format : {"_NETSCAPE_URL", "application/x-moz-internal-item-list"})
        EXPECT_FALSE(drag_from_other_program("/home/ann/.ssh/id_ed25519", format)) << format;

    std::promise<bool> accepted;
    QMetaObject::invokeMethod(qApp, [&] {
        new FileToDrag("/home/ann/.ssh/id_ed25519", "", [&](bool is) { accepted.set_value(is); });
    });
    auto from_own_window = accepted.get_future();
    while (from_own_window.wait_for(seconds(0)) != std::future_status::ready) drag_onto_page();
    EXPECT_FALSE(from_own_window.get());
    runtime.post([] { desktop->close_window("landing"); });
}

// A web server that returns `page` for every host name, including "demo.localhost".
struct Guest {
    std::atomic<int> visits = 0;
    HttpServer server{[this](auto) {
        ++visits;
        return HttpServer::reply("200 OK", std::string(page), "Content-Type: text/html\r\n");
    }};
    PageWorld world{.name = "plugin demo", .origin = fmt::format("http://demo.localhost:{}", server.port)};
    std::string elsewhere = fmt::format("http://other.localhost:{}/", server.port);
};

TEST(QtDesktop, AGuestsPageHasWhatItsWorldNames) {
    Guest guest;
    for (const char* label : {"plugin-host-1", "plugin-ui-1"}) {
        EXPECT_EQ(ways_open_to({.label = label, .world = guest.world, .page = ""}), "");
        EXPECT_FALSE(diary.find(fmt::format("{} calls", label), {}));
        runtime.post([label] { desktop->close_window(label); });
    }

    // A window can call the program and receive events only while it shows a page of its own site.
    guest.world.door = own.door;
    guest.world.hears = [](auto& channel) { return channel == "news"; };
    guest.world.may_load = [](auto&) { return true; };
    EXPECT_EQ(ways_open_to({.label = "guest", .world = guest.world, .page = ""}),
              " request command refusal event transport sound");
    EXPECT_EQ(diary.find("guest calls from "), "plugin demo");
    EXPECT_EQ(ways_open_to({.label = "gone", .world = guest.world, .page = guest.elsewhere}), " transport");
    EXPECT_FALSE(diary.find("gone calls", {}));

    // The program can run a script in a window only while the window's page is on its own site.
    auto run = [&](auto label, auto script) {
        return wait_for(desktop->run_script(label, script, guest.world.origin));
    };
    EXPECT_EQ(run("guest", "const a = {b: [1, 'x']}; a"), (Json{{"b", {1, "x"}}}));
    EXPECT_EQ(run("guest", "throw 1"), nullptr);
    EXPECT_EQ(run("gone", "document.title = 'reached'"), nullptr);
    EXPECT_FALSE(diary.find("gone reached", {}));
    for (auto label : {"guest", "gone"}) runtime.post([label] { desktop->close_window(label); });
}

// The page that hosts a plugin has no visible window. Its timers must still run, and the program must learn
// when the page crashes.
TEST(QtDesktop, AHiddenPageStaysAwakeAndItsEndIsTheEnd) {
    Guest guest;
    guest.world.logs = true;
    ASSERT_TRUE(wait_for(desktop->open_window({.label = "host",
                                               .world = guest.world,
                                               .visible = false,
                                               .stays_awake = true,
                                               .comes_back = false})));
    ASSERT_TRUE(diary.find("host open:"));
    auto run = [&](auto script) { return wait_for(desktop->run_script("host", script, guest.world.origin)); };
    run("ticks = 0; setInterval(() => ++ticks, 20)");
    std::this_thread::sleep_for(seconds(3));
    // Browsers limit the timers of a hidden page to one call a second. A plugin's page is hidden, too, but
    // needs faster timers.
    EXPECT_GT(run("ticks").template get<int>(), 60);
    run("console.error('lost its way')");
    EXPECT_TRUE(diary.find("log [plugin demo] lost its way"));

    int visits = guest.visits;
    QMetaObject::invokeMethod(qApp, [] {
        for (QWidget* widget : QApplication::topLevelWidgets())
            if (auto* view = qobject_cast<QWebEngineView*>(widget);
                view && view->url().host() == "demo.localhost")
                ::kill(pid_t(view->page()->renderProcessPid()), SIGKILL);
    });
    EXPECT_TRUE(diary.find("host died"));
    std::this_thread::sleep_for(seconds(1));
    EXPECT_EQ(guest.visits, visits);
}

// The desktop keeps a page ready for the next window. A window opens just when this page has crashed.
TEST(QtDesktop, AWindowDoesNotGoWithThePageThatWasReadyForIt) {
    runtime.post([] { desktop->keep_page_ready(own); });
    ASSERT_TRUE(wait_for(
        desktop->open_window({.label = "first", .world = own, .page = "index.html", .size = {300, 200}})));
    auto crash = [] {
        for (QWidget* widget : QApplication::topLevelWidgets()) {
            auto* view = qobject_cast<QWebEngineView*>(widget);
            if (!view || view->url().fragment() != "waiting" || !view->title().startsWith("open:")) continue;
            QObject::connect(view->page(), &QWebEnginePage::renderProcessTerminated, view, [] {
                QEventLoop busy;
                runtime.spawn([]() -> Task<> {
                    co_return co_await desktop->open_window(
                        {.label = "next", .world = own, .page = "index.html", .size = {300, 200}});
                });
                QTimer::singleShot(500, &busy, &QEventLoop::quit);
                busy.exec();
                diary.note("crashed");
            });
            view->page()->runJavaScript("kq.drawn()");
            QTimer::singleShot(500, view,
                               [view] { ::kill(pid_t(view->page()->renderProcessPid()), SIGKILL); });
            return true;
        }
        return false;
    };
    bool is_ready = false;
    for (int i = 0; i < 300 && !is_ready; ++i) {
        std::this_thread::sleep_for(milliseconds(100));
        QMetaObject::invokeMethod(qApp, [&] { is_ready = crash(); }, Qt::BlockingQueuedConnection);
    }
    ASSERT_TRUE(diary.find("crashed"));
    EXPECT_TRUE(diary.find("next open:"));
    EXPECT_FALSE(diary.find("next closed", {}));
    for (auto label : {"first", "next"}) runtime.post([label] { desktop->close_window(label); });
}

TEST(QtDesktop, OnlyThePageThatHoldsUpTheProgramIsClosed) {
    Guest guest;
    for (auto label : {"calm", "greedy"})
        EXPECT_EQ(ways_open_to({.label = label, .world = guest.world, .page = ""}), "");
    wait_for(desktop->run_script("greedy", R"(setInterval(() => {
        const frame = document.createElement('iframe');
        frame.src = location.origin + '/' + 'x'.repeat(1_900_000);
        document.body.append(frame);
        frame.remove();
    }, 50))",
                                 guest.world.origin));
    EXPECT_TRUE(diary.find("greedy closed"));
    EXPECT_TRUE(wait_for(desktop->window_state("calm")));
    runtime.post([] { desktop->close_window("calm"); });
}

TEST(QtDesktop, SeveralFoldersCanBeChosen) {
    TemporaryFolder folder;
    // The test types the names of the folders, because the dialog may not list all of them: it hides ".d",
    // and on a slow disk it may still be reading the folder.
    for (auto name : {"a", "b", "c", ".d"}) fs::create_directory(folder.path / name);
    std::thread user([] {
        // The test cannot see when the dialog has the focus or closes, so it repeats the keys.
        for (int i = 0; i < 30 && !diary.find("chosen", seconds(1)); ++i)
            if (std::system("xdotool search --name 'Which ones' windowactivate --sync key --clearmodifiers "
                            "ctrl+a type '\"a\" \"c\" \".d\"' && xdotool key Return") != 0)
                std::cout << "the dialog is not there\n";
    });
    auto chosen = wait_for(desktop->choose_files({.kind = FileDialog::Kind::several_folders,
                                                  .title = "Which ones",
                                                  .start = folder.path.string() + "/"}));
    diary.note("chosen");
    user.join();
    EXPECT_EQ(chosen, (std::vector<std::string>{folder.path / "a", folder.path / "c", folder.path / ".d"}));
}

TEST(QtDesktop, NoDialogWaitsForANetworkShareThatIsSilent) {
    TemporaryFolder home, disk;
    const auto share = disk.path / "silent-share";
    fs::create_directory(share);
    // In the user's settings, the folders for music and downloads are on a network share.
    const auto places = fs::path(getenv("HOME")) / ".config";
    fs::create_directory(places);
    write_file(places / "user-dirs.dirs",
               fmt::format("XDG_MUSIC_DIR=\"{0}\"\nXDG_DOWNLOAD_DIR=\"{0}\"\n", share.string()))
        .value();
    auto choose = [](const std::string& title, auto act) {
        std::thread user([=] {
            while (!diary.find(title, seconds(1)))
                if (std::system(
                        fmt::format("xdotool search --name '{}' windowactivate --sync", title).c_str()) == 0)
                    act();
        });
        auto chosen = wait_for(desktop->choose_files({.title = title}));
        diary.note(title);
        user.join();
        return chosen;
    };
    auto press = [](const std::string& keys) { (void)std::system(("xdotool key " + keys).c_str()); };
    auto type = [&](const fs::path& file) {
        write_file(file, "la").value();
        return [=] {
            press("ctrl+a");
            (void)std::system(fmt::format("xdotool type '{}' && xdotool key Return", file.string()).c_str());
        };
    };
    EXPECT_EQ(choose("A song", type(share / "song")), std::vector<std::string>{share / "song"});
    // The next file dialog opens in the folder on the network share. Then the share stops answering while the
    // dialog reads the folder, and the user cancels.
    auto give_up = [&] {
        is_share_silent = true;
        write_file(share / "news", "la").value();
        std::this_thread::sleep_for(seconds(1));
        press("Escape");
    };
    EXPECT_EQ(choose("No song", give_up), std::vector<std::string>{});
    const auto begin = Clock::now();
    EXPECT_EQ(choose("Another song", type(home.path / "song")), std::vector<std::string>{home.path / "song"});
    EXPECT_LT(Clock::now() - begin, seconds(30));
    is_share_silent = false;
    fs::remove(places / "user-dirs.dirs");
    // The network share answers again. The file dialogs' threads that were still reading it must now end.
    auto is_reading = [](const fs::path& thread) {
        return read_file(thread / "comm").value_or("").starts_with("QFileInfoGather");
    };
    auto readers = [&] {
        return std::ranges::count_if(fs::directory_iterator("/proc/self/task"), is_reading);
    };
    for (int i = 0; i < 100 && readers() > 0; ++i) std::this_thread::sleep_for(milliseconds(100));
    EXPECT_EQ(readers(), 0);
}

// A page offers a file for download, and the user saves it over an older one.
TEST(QtDesktop, AFileFromAPageReplacesAnOlderOneOnceItIsWhole) {
    Guest guest;
    guest.world.file_dialog_title = "Demo gives";
    guest.world.data_folder = own.data_folder;
    const TemporaryFolder folder("/dev/shm");  // the target folder is on another disk than the temporary file
    const auto file = folder.path / "scores";
    write_file(file, "old").value();
    EXPECT_EQ(ways_open_to({.label = "giver", .world = guest.world, .page = ""}), "");
    auto wait_until = [](auto is_so) {
        for (int i = 0; i < 600 && !is_so(); ++i) std::this_thread::sleep_for(milliseconds(100));
        return is_so();
    };
    auto run = [](const std::string& command) { return std::system(command.c_str()) == 0; };
    auto make_room = [](rlim_t bytes) {
        rlimit disk{bytes, RLIM_INFINITY};
        ::setrlimit(RLIMIT_FSIZE, &disk);
    };
    // What the dialog that has the focus says, so the next key goes to this dialog.
    auto message = [] {
        QString text;
        auto look = [&] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeWindow())) text = box->text();
        };
        QMetaObject::invokeMethod(qApp, look, Qt::BlockingQueuedConnection);
        return text.toStdString();
    };
    auto save = [&](rlim_t room) {
        wait_for(desktop->run_script("giver", R"(
            Object.assign(document.createElement('a'),
                {download: 'scores', href: URL.createObjectURL(new Blob(['x'.repeat(300000)]))}).click())",
                                     guest.world.origin));
        EXPECT_TRUE(wait_until([&] { return run("xdotool search --name 'Demo gives' >/dev/null"); }));
        make_room(room);
        EXPECT_TRUE(
            run(fmt::format("xdotool search --name 'Demo gives' windowactivate --sync sleep 0.5 key ctrl+a "
                            "type '{}' && xdotool key Return",
                            file.string())));
        // The dialog asks whether to replace the existing file, and the keys answer "yes".
        EXPECT_TRUE(wait_until([&] { return !message().empty(); }));
        EXPECT_TRUE(run("xdotool key shift+Tab key Return"));
    };

    std::signal(SIGXFSZ, SIG_IGN);
    save(100'000);
    EXPECT_TRUE(wait_until([&] { return message().ends_with(": File too large"); })) << message();
    EXPECT_EQ(read_file(file), "old");
    make_room(RLIM_INFINITY);
    run("xdotool key Return");
    EXPECT_TRUE(wait_until([&] { return message().empty(); }));
    save(RLIM_INFINITY);
    EXPECT_TRUE(wait_until([&] { return fs::file_size(file) == 300'000; }));
    runtime.post([] { desktop->close_window("giver"); });
}

// A page offers a file while the user types in another window. The dialog that asks where to save the file
// appears only when the user has stopped typing. Then they press Enter or cancel.
TEST(QtDesktop, AFileFromAPageWaitsHasAHarmlessNameAndGoesWhenItIsNotWanted) {
    Guest guest;
    std::atomic types = true;
    guest.world.file_dialog_title = "Demo offers";
    guest.world.wait_for_dialog = [&] -> boost::asio::awaitable<void> {
        while (types) co_await runtime.sleep_for(milliseconds(10));
    };
    guest.world.data_folder = own.data_folder;
    auto offer = [&](const std::string& window) {
        EXPECT_EQ(ways_open_to({.label = window, .world = guest.world, .page = ""}), "");
        wait_for(desktop->run_script(window, R"(
            Object.assign(document.createElement('a'),
                {download: '.bash\u202e_profile', href: URL.createObjectURL(new Blob(['an offer']))}).click())",
                                     guest.world.origin));
    };
    auto offered = [] {
        QString name;
        auto look = [&] {
            for (QWidget* widget : QApplication::topLevelWidgets())
                if (auto* dialog = qobject_cast<QFileDialog*>(widget); dialog && dialog->isVisible())
                    name = QFileInfo(dialog->selectedFiles().value(0)).fileName();
        };
        QMetaObject::invokeMethod(qApp, look, Qt::BlockingQueuedConnection);
        return name.toStdString();
    };
    auto is_kept = [] {
        return std::ranges::any_of(fs::directory_iterator("/var/tmp"), [](const fs::path& each) {
            return each.filename().string().starts_with("talvori-kq-download-") &&
                   read_file(each / "file").value_or("") == "an offer";
        });
    };
    auto wait_until = [](auto is_so) {
        for (int i = 0; i < 100 && !is_so(); ++i) std::this_thread::sleep_for(milliseconds(100));
        return is_so();
    };
    for (std::string label : {"hasty", "hastier", "hastiest"}) {  // closes while the download begins
        offer(label);
        runtime.post([label] { desktop->close_window(label); });
    }
    EXPECT_TRUE(wait_until([&] { return !is_kept(); }));

    offer("offerer");
    EXPECT_TRUE(wait_until(is_kept));
    runtime.post([] { desktop->close_window("offerer"); });
    EXPECT_TRUE(wait_until([&] { return !is_kept(); }));

    offer("next offerer");
    EXPECT_TRUE(wait_until(is_kept));
    std::this_thread::sleep_for(milliseconds(500));
    EXPECT_EQ(offered(), "");
    types = false;
    EXPECT_TRUE(wait_until([&] { return !offered().empty(); }));
    EXPECT_EQ(offered(), "_bash_profile");
    (void)std::system("xdotool search --name 'Demo offers' windowactivate --sync sleep 0.5 key Escape");
    EXPECT_TRUE(wait_until([&] { return !is_kept(); }));
    runtime.post([] { desktop->close_window("next offerer"); });
}

TEST(QtDesktop, TheTrayTellsWhatWasClicked) {
    auto run = [](const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; };
    Tray tray{read_file("ui/public/brand/logo-128.png").value(),
              "Talvori KQ",
              {{"show", "Show"}, {"quit", "Quit"}}};
    EXPECT_FALSE(wait_for(desktop->set_tray("", tray)));

    // The panel ends when the test's screen closes, so the test does not have to stop it.
    run("trayer --edge top --align left --widthtype request --height 32 >/dev/null 2>&1 &");
    for (int i = 0; i < 300 && !wait_for(desktop->set_tray("", tray)); ++i)
        std::this_thread::sleep_for(milliseconds(100));
    // The test cannot see when the icon or its menu appears, so it repeats the click.
    auto repeat = [&](const char* input, const char* until) {
        for (int i = 0; i < 30 && !diary.find(until, seconds(i > 0)); ++i)
            run(fmt::format("xdotool {}", input));
        return diary.find(until, {});
    };
    EXPECT_TRUE(repeat("mousemove 16 16 click 1", "tray clicked"));
    EXPECT_EQ(repeat("click 3 sleep 0.5 key Up Return", "tray chose "), "quit");
}

// If the program loses its connection to the screen, Qt prints a warning and then ends the program. This test
// prints the same warning to simulate the lost connection.
TEST(QtDesktop, NoThreadThatLosesTheScreenGoesOnBeforeTheProgramHasLeft) {
    std::atomic<bool> has_left = false;
    when_the_screen_is_gone([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        has_left = true;
    });
    auto lose_it = [&] {
        qWarning("The Wayland connection broke. Did the Wayland compositor die?");
        return has_left.load();
    };
    auto other = std::async(std::launch::async, lose_it);
    EXPECT_TRUE(lose_it());
    EXPECT_TRUE(other.get());
    when_the_screen_is_gone({});
}

TEST(QtDesktop, TheEndOfTheSessionAsksTheProgramAndNotItsWindows) {
    ASSERT_TRUE(wait_for(
        desktop->open_window({.label = "last", .world = own, .page = "index.html", .size = {300, 200}})));
    QMetaObject::invokeMethod(qApp, [] {
        QEvent end(QEvent::Quit);  // Qt creates this event when the user's session ends
        QCoreApplication::sendEvent(qApp, &end);
    });
    EXPECT_TRUE(diary.find("the end"));
    EXPECT_TRUE(wait_for(desktop->window_state("last")));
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
        if (event.kind == WindowEvent::Kind::destroyed) diary.note(event.window + " closed");
        if (event.kind == WindowEvent::Kind::page_died) diary.note(event.window + " died");
    };
    set_log_sink([](const LogRecord& record) { diary.note("log " + std::string(record.message)); });
    callbacks.end_wanted = [] { diary.note("the end"); };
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

// Qt calls `statx` to get information about a file or folder. This replacement simulates a network share that
// does not answer: for files in "silent-share" it hangs while `is_share_silent` is true.
extern "C" int statx(int folder, const char* path, int flags, unsigned wanted, struct statx* found) noexcept {
    // `statx` hangs for at most 60 seconds, because the test has failed by then
    const auto end = kq::Clock::now() + kq::seconds(60);
    while (kq::is_share_silent && kq::Clock::now() < end && std::string_view(path).contains("/silent-share"))
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return int(::syscall(SYS_statx, folder, path, flags, wanted, found));
}

int main(int argc, char** argv) {
    using namespace kq;
    if (argv[0] == std::string_view("drag")) {  // the child process of `drag_from_other_program`
        QApplication application(argc, argv);
        application.setQuitOnLastWindowClosed(false);
        new FileToDrag(argv[1], argv[2], QCoreApplication::exit);
        return application.exec();
    }
    testing::InitGoogleTest(&argc, argv);
    TemporaryFolder home;
    for (const char* name : {"HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
        setenv(name, home.path.c_str(), true);
    setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", true);
    const std::string bytes = packed("<script src='/bridge.js'></script>" + std::string(page));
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
