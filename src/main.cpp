// Starts the program: creates its parts and connects them.

#include <QtWebEngineCore/qtwebenginecoreglobal.h>
#include <fmt/ranges.h>
#include <unistd.h>

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <future>
#include <iostream>
#include <memory>
#include <thread>

#include "base/build_info.h"
#include "base/data_folder.h"
#include "base/log.h"
#include "base/log_file.h"
#include "base/services.h"
#include "base/translations.h"
#include "base/user_folders.h"
#include "connection/connections.h"
#include "desktop/qt/qt_desktop.h"
#include "desktop/single_instance.h"
#include "features/features.h"
#include "features/lifetime/lifetime.h"
#include "features/profiles/damaged_files.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "ipc/router.h"
#include "platform/audio.h"
#include "platform/capture.h"
#include "platform/keyboard.h"
#include "platform/secrets.h"

// the frontend's files, which are built into the program; see cmake/Frontend.cmake
extern "C" const kq::PackedFile kq_packed_files[], kq_packed_files_end[];

using namespace kq;

namespace {

// Runs a task on the runtime thread and waits for it. Do not call this on the runtime thread itself.
void run_and_wait(Runtime& runtime, Task<> task) {
    std::promise<void> done;
    runtime.spawn([&]() -> Task<> {
        auto result = co_await std::move(task);
        done.set_value();
        co_return result;
    });
    done.get_future().wait();
}

// Returns the text of a system error, in the user's language if possible.
std::string system_reason(int code) {
    locale_t language = newlocale(LC_ALL_MASK, "", nullptr);
    return language ? strerror_l(code, language) : std::strerror(code);
}

// Tells the user why the program cannot start: in the terminal and in a dialog. `way_out` is the text of an
// additional button. Returns true if the user has clicked it.
bool fail_to_start(int argc, char** argv, const std::string& reason, const std::string& way_out = "") {
    std::cerr << reason << '\n';
    if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY")) return false;
    prepare_desktop();
    QApplication application(argc, argv);
    QMessageBox message(QMessageBox::Critical, QString::fromUtf8(product_name),
                        QString::fromStdString(reason));
    if (way_out.empty()) return message.exec(), false;
    auto* button = message.addButton(QString::fromStdString(way_out), QMessageBox::AcceptRole);
    message.addButton(QString::fromStdString(lookup_translation("common.cancel")), QMessageBox::RejectRole);
    message.exec();
    return message.clickedButton() == button;
}

// Whether the browser's sandbox is switched off. If the user is root, this is necessary: otherwise the
// browser ends the whole program without a message.
bool is_sandbox_off() {
    const char* flags = std::getenv("QTWEBENGINE_CHROMIUM_FLAGS");
    return std::getenv("QTWEBENGINE_DISABLE_SANDBOX") ||
           (flags && std::string_view(flags).contains("--no-sandbox"));
}

// Ends the process after this time, even if a disk, a server or the browser hangs.
void end_process_after(std::chrono::seconds patience, int code) {
    std::thread([=] {
        std::this_thread::sleep_for(patience);
        finish_log();
        std::_Exit(code);
    }).detach();
}

void do_last_tasks(const Program& program) {
    program.runtime.post([&] { program.runtime.scope.end(); });
    for (const auto& task : program.last_tasks) run_and_wait(program.runtime, task());
}

// Checks whether the main thread still responds. While the program starts, the main thread always counts as
// responding, because it cannot answer before its window loop runs.
class WindowThread {
  public:
    explicit WindowThread(QObject& thread) : thread(thread) {
        ask([this] { has_begun = true; });
    }
    bool responds_in_time() {
        if (!has_begun) return true;
        auto answer = std::make_shared<std::promise<void>>();
        ask([answer] { answer->set_value(); });
        return answer->get_future().wait_for(std::chrono::seconds(5)) == std::future_status::ready;
    }

  private:
    void ask(auto question) { QMetaObject::invokeMethod(&thread, std::move(question), Qt::QueuedConnection); }
    QObject& thread;
    std::atomic<bool> has_begun = false;
};

}  // namespace

int main(int argc, char** argv) {
    if (::getuid() == 0 && !is_sandbox_off()) {
        fail_to_start(argc, argv, lookup_translation("start.asRoot"));
        return 1;
    }
    const fs::path data = data_dir();
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    auto unusable = find_unreadable_files(data);
    if (::access(data.c_str(), W_OK | X_OK) != 0) unusable = {{data.string()}, errno};
    if (!unusable.paths.empty()) {
        fail_to_start(argc, argv,
                      lookup_translation("start.noFolder",
                                         {{"folder", fmt::format("{}", fmt::join(unusable.paths, ", "))},
                                          {"reason", system_reason(unusable.reason)}}));
        return 1;
    }
    SingleInstance instance(data, instance_socket_path(data), with_activation(arguments));
    if (instance.role == SingleInstance::Role::handed_over) return 0;
    if (instance.role == SingleInstance::Role::elsewhere) {
        fail_to_start(argc, argv, lookup_translation("start.elsewhere"));
        return 1;
    }
    if (instance.role == SingleInstance::Role::no_answer) {
        if (!fail_to_start(argc, argv, lookup_translation("start.noAnswer"),
                           lookup_translation("start.endOther")))
            return 1;
        instance.end_first();
        ::execv("/proc/self/exe", argv);
        return 1;
    }
    remove_unfinished_files(data);

    // If TALVORI_KQ_LOG is set, the log is also printed in the terminal.
    LogFile log(data, std::getenv("TALVORI_KQ_LOG") != nullptr);
    Runtime runtime;
    Events events;
    Router router;
    guard_data_folder(data, data / SingleInstance::lock_name, [&] {
        runtime.post([&] { emit_event(events, "app:on-data-gone", {{"folder", data.string()}}); });
    });
    add_damaged_files_request(router, data);  // must run before other code reads the files in `data`
    Settings settings(runtime, data);
    settings.keeper.tell = [&](const Error& reason) {
        // If the data folder no longer exists, send no event here, because "app:on-data-gone" already reports
        // that.
        if (reason.kind == failure::data_gone) return;
        auto error = make_error("failure.settingsNotSaved", {{"reason", reason}});
        emit_event(events, "app:on-data-unsaved", {{"words", words_json(error)}});
    };
    TabRegistry tabs(runtime, events, settings);

    Connections connections(tabs);
    HttpClient http(runtime);

    const Assets assets({kq_packed_files, kq_packed_files_end});
    DesktopCallbacks callbacks;
    prepare_desktop();
    auto application = std::make_unique<QApplication>(argc, argv);
    auto desktop = make_qt_desktop(runtime, callbacks, assets, own_data_folder(data));
    events.connect([&](IpcEvent event) { desktop->deliver(std::move(event)); });
    connections.pages_are_behind = [&] { return desktop->is_behind(); };
    Windows windows{runtime, *desktop, events, tabs, data, router};
    constexpr const char* device_names = "deviceNames";
    const Json* names = member(settings.all(), device_names);
    auto audio = make_audio_system(names ? *names : Json(), [&](Json now) {
        runtime.post([&, now = std::move(now)] { settings.set(device_names, now); });
    });
    auto keyboard = make_keyboard();
    auto screens = make_capture_system();
    auto secrets = make_secret_store();

    Program program{.runtime = runtime,
                    .events = events,
                    .settings = settings,
                    .router = router,
                    .tabs = tabs,
                    .connections = connections,
                    .desktop = *desktop,
                    .callbacks = callbacks,
                    .windows = windows,
                    .audio = *audio,
                    .keyboard = *keyboard,
                    .screens = *screens,
                    .secrets = *secrets,
                    .data = data,
                    .folder = QCoreApplication::applicationDirPath().toStdString(),
                    .http = std::ref(http),
                    .services = read_services(settings.all()),
                    .read_asset = [&](auto& path) { return assets.read(path); },
                    .log_file = [&] { return log.path(); },
                    .browser_version = qWebEngineChromiumVersion()};
    add_features(program);
    program.last_tasks.push_back([&] { return settings.keeper.finish(); });

    WindowThread window_thread(*application);
    instance.listen([&](std::vector<std::string> handed_over) {
        // The user has started the program a second time, and the new process asks this one to open a window.
        // If the main thread of this process hangs, it cannot open a window, so return false.
        if (!window_thread.responds_in_time()) return false;
        std::promise<bool> taken;
        runtime.post([&] { taken.set_value(handle_second_start(program, handed_over)); });
        return taken.get_future().get();
    });
    runtime.spawn([&]() -> Task<> {
        // Register the program with the desktop before its windows open, because the desktop's panel looks up
        // a window's icon only once, when the window appears.
        (void)co_await register_with_desktop(program);
        co_return co_await open_windows(program, arguments);
    });
    log.open();

    std::thread runtime_thread([&] { runtime.run(); });
    when_the_screen_is_gone([&] {
        end_process_after(std::chrono::seconds(3), 1);
        do_last_tasks(program);
        finish_log();
        std::_Exit(1);
    });
    int code = application->exec();
    end_process_after(std::chrono::seconds(60), code);  // a long recording needs some time to be stored
    instance.stop_listening();
    do_last_tasks(program);
    runtime.stop();
    runtime_thread.join();
    events.connect({});
    // End the process after ten seconds at the latest. Before the browser closes, it finishes the picture
    // that it is painting, and with some themes that takes minutes.
    end_process_after(std::chrono::seconds(10), code);
    desktop.reset();
    application.reset();  // waits until the browser has written the pages' data to the disk
    finish_log();
    // `quick_exit` does not run the destructors of tasks that still wait. That is safe, because these tasks
    // own nothing that must be cleaned up.
    std::quick_exit(code);
}
