// Builds the parts and connects them.

#include <QApplication>
#include <thread>

#include "base/settings.h"
#include "desktop/qt/qt_desktop.h"
#include "ipc/router.h"

extern "C" const kq::PackedFile kq_packed_files[], kq_packed_files_end[];  // see cmake/Frontend.cmake

using namespace kq;

int main(int argc, char** argv) {
    const fs::path data = data_dir();
    const Assets assets({kq_packed_files, kq_packed_files_end});

    Runtime runtime;
    Events events;
    Router router;
    DesktopCallbacks callbacks;

    prepare_desktop();
    QApplication application(argc, argv);
    auto desktop = make_qt_desktop(runtime, callbacks, assets, data);
    events.connect([&](IpcEvent event) { desktop->deliver(std::move(event)); });

    callbacks.page_request = [&](std::string window, std::string channel, Json payload, DesktopCallbacks::Answer answer) {
        runtime.spawn([&, window, channel, payload, answer]() -> Task<> {
            answer(co_await router.dispatch(channel, payload, window));
            co_return Result<>();
        });
    };
    callbacks.shell_command = [&](std::string, std::string command, Json, DesktopCallbacks::Answer answer) {
        answer(fail("Command " + command + " not allowed by ACL"));
    };

    runtime.spawn(desktop->open_window({.label = "main", .page = "index.html", .title = "Talvori KQ", .size = {1280, 720},
                                        .minimum_size = {900, 540}, .background = "#1f2329"}));

    std::jthread runtime_thread([&] { runtime.run(); });
    int code = application.exec();
    desktop.reset();
    runtime.stop();
    return code;
}
