// Builds the parts and connects them.

#include <QtWebEngineCore/qtwebenginecoreglobal.h>
#include <unistd.h>

#include <QApplication>
#include <QMessageBox>
#include <cstdlib>
#include <cstring>
#include <future>
#include <iostream>
#include <memory>
#include <thread>

#include "base/build_info.h"
#include "base/data_folder.h"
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

extern "C" const kq::PackedFile kq_packed_files[], kq_packed_files_end[];  // see cmake/Frontend.cmake

using namespace kq;

namespace {

// From another thread than the runtime's.
void run_and_wait(Runtime& runtime, Task<> task) {
    std::promise<void> done;
    runtime.spawn([&]() -> Task<> {
        auto result = co_await std::move(task);
        done.set_value();
        co_return result;
    });
    done.get_future().wait();
}

// In the user's language, where the system knows it.
std::string system_reason(int code) {
    locale_t language = newlocale(LC_ALL_MASK, "", nullptr);
    return language ? strerror_l(code, language) : std::strerror(code);
}

// Says why, also to those who have no terminal.
int fail_to_start(int argc, char** argv, const std::string& reason) {
    std::cerr << reason << '\n';
    if (std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY")) {
        prepare_desktop();
        QApplication application(argc, argv);
        QMessageBox::critical(nullptr, QString::fromUtf8(product_name), QString::fromStdString(reason));
    }
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    const fs::path data = data_dir();
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    if (::access(data.c_str(), W_OK | X_OK) != 0)
        return fail_to_start(argc, argv,
                             lookup_translation("start.noFolder", {{"folder", data.string()},
                                                                   {"reason", system_reason(errno)}}));
    SingleInstance instance(data, session_place(data), with_activation(arguments));
    if (instance.role == SingleInstance::Role::handed_over) return 0;
    if (instance.role == SingleInstance::Role::no_answer)
        return fail_to_start(argc, argv, lookup_translation("start.noAnswer"));
    remove_unfinished_files(data);

    LogFile log(data, std::getenv("TALVORI_KQ_LOG") != nullptr);  // who asks for records sees them, too
    Runtime runtime;
    Events events;
    Router router;
    guard_data_folder(data, data / SingleInstance::lock_name, [&] {
        runtime.post([&] { emit_event(events, "app:on-data-gone", {{"folder", data.string()}}); });
    });
    add_damaged_files_request(router, data);  // before anybody reads them
    Settings settings(runtime, data);
    settings.keeper.tell = [&](const Error& reason) {
        if (reason.kind == failure::data_gone) return;  // that is told by itself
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
    auto audio = make_audio_system();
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

    instance.listen([&](std::vector<std::string> handed_over) {
        std::promise<bool> taken;
        runtime.post([&] { taken.set_value(start_again(program, handed_over)); });
        return taken.get_future().get();
    });
    runtime.spawn([&]() -> Task<> {
        // First: a panel looks for a window's icon only as it appears.
        (void)co_await register_with_desktop(program);
        co_return co_await open_windows(program, arguments);
    });
    log.open();

    std::thread runtime_thread([&] { runtime.run(); });
    when_the_screen_is_gone([&] {
        std::promise<void> done;
        auto left = done.get_future();
        std::thread([&] {
            runtime.post([&] { runtime.scope.end(); });
            for (const auto& task : program.last_tasks) run_and_wait(runtime, task());
            done.set_value();
        }).detach();
        left.wait_for(std::chrono::seconds(3));
        std::_Exit(1);
    });
    int code = application->exec();
    instance.stop_listening();
    runtime.post([&] { runtime.scope.end(); });
    for (const auto& task : program.last_tasks) run_and_wait(runtime, task());
    runtime.stop();
    runtime_thread.join();
    events.connect({});
    // The browser first ends the picture that it paints, which takes minutes under some themes.
    std::thread([code] {
        std::this_thread::sleep_for(std::chrono::seconds(10));
        std::_Exit(code);
    }).detach();
    desktop.reset();
    application.reset();  // waits until everything that the pages have stored is on the disk
    // Tasks that still wait need not be taken apart: nothing of theirs outlives the process.
    std::quick_exit(code);
}
