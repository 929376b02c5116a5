// Builds the parts and connects them.

#include <QApplication>
#include <cstdlib>
#include <iostream>
#include <thread>

#include "base/log.h"
#include "base/settings.h"
#include "desktop/desktop_entry.h"
#include "desktop/qt/qt_desktop.h"
#include "desktop/single_instance.h"
#include "features/profiles/profiles.h"
#include "ipc/router.h"

extern "C" const kq::PackedFile kq_packed_files[], kq_packed_files_end[];  // see cmake/Frontend.cmake

using namespace kq;

int main(int argc, char** argv) {
    const fs::path data = data_dir();
    const char* session_folder = std::getenv("XDG_RUNTIME_DIR");
    SingleInstance instance(session_folder ? session_folder : data, {argv + 1, argv + argc});
    if (instance.role == SingleInstance::Role::handed_over) return 0;
    if (instance.role == SingleInstance::Role::no_answer) {
        std::cerr << "Talvori KQ is running already, but does not answer.\n";
        return 1;
    }

    Runtime runtime;
    Events events;
    Router router;
    const Assets assets({kq_packed_files, kq_packed_files_end});
    DesktopCallbacks callbacks;

    prepare_desktop();
    QApplication application(argc, argv);
    auto desktop = make_qt_desktop(runtime, callbacks, assets, data);
    add_profile_requests(router, runtime, *desktop, data);
    events.connect([&](IpcEvent event) { desktop->deliver(std::move(event)); });

    instance.listen([&](std::vector<std::string>) {
        runtime.post(
            [&] { desktop->change_window("main", {.visible = true, .minimized = false, .focus = true}); });
    });
    callbacks.end_wanted = [&] { desktop->quit(); };
    callbacks.window_event = [&](const WindowEvent& event) {
        if (event.kind == WindowEvent::Kind::destroyed && event.window == "main") desktop->quit();
    };
    callbacks.page_request = [&](std::string window, std::string channel, Json payload,
                                 DesktopCallbacks::Answer answer) {
        runtime.spawn([&, window, channel, payload, answer]() -> Task<> {
            answer(co_await router.dispatch(channel, payload, window));
            co_return Result<>();
        });
    };
    callbacks.shell_command = [&](std::string, std::string command, Json, DesktopCallbacks::Answer answer) {
        answer(fail("Command " + command + " not allowed by ACL"));
    };

    runtime.spawn([&]() -> Task<> {
        co_return co_await runtime.on_pool([icon = assets.read("/brand/logo-128.png").value_or("")] {
            return register_program(fs::read_symlink("/proc/self/exe"), icon,
                                    {"tkqserver", "tlv2server", "fnm2server", "ostclient"});
        });
    });
    runtime.spawn(desktop->open_window({.label = "main",
                                        .page = "index.html",
                                        .title = "Talvori KQ",
                                        .size = {1280, 720},
                                        .minimum_size = {900, 540},
                                        .background = "#1f2329"}));

    std::thread runtime_thread([&] { runtime.run(); });
    int code = application.exec();
    runtime.stop();
    runtime_thread.join();
    return code;
}
