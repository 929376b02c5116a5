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
#include "base/log_file.h"
#include "base/settings.h"
#include "base/translations.h"
#include "connection/connections.h"
#include "connection/server_address.h"
#include "connection/server_nicknames.h"
#include "desktop/qt/qt_desktop.h"
#include "desktop/single_instance.h"
#include "features/activity/activity.h"
#include "features/admin/admin.h"
#include "features/admin/own_nicknames.h"
#include "features/avatars/avatars.h"
#include "features/bots/bots.h"
#include "features/chat/chat.h"
#include "features/chat/pictures.h"
#include "features/content/theme_requests.h"
#include "features/extensions/catalog_requests.h"
#include "features/files/channel_files.h"
#include "features/files/transfers.h"
#include "features/icons/icons.h"
#include "features/info/info.h"
#include "features/info/licences.h"
#include "features/link_previews/link_previews.h"
#include "features/news/status_news.h"
#include "features/page_tools/menu_requests.h"
#include "features/permissions/permissions.h"
#include "features/pictures/pictures.h"
#include "features/pokes/poke_window.h"
#include "features/profiles/damaged_files.h"
#include "features/profiles/identities.h"
#include "features/profiles/profiles.h"
#include "features/reports/reports.h"
#include "features/server/server_requests.h"
#include "features/server_list/server_list.h"
#include "features/shell/shell.h"
#include "features/sounds/sound_pack_requests.h"
#include "features/status_items/status_items.h"
#include "features/updates/updates.h"
#include "features/voice/voice.h"
#include "features/windows/page_rights.h"
#include "ipc/router.h"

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
    SingleInstance instance(data, session_place(data), arguments);
    if (instance.role == SingleInstance::Role::handed_over) return 0;
    if (instance.role == SingleInstance::Role::no_answer)
        return fail_to_start(argc, argv, lookup_translation("start.noAnswer"));
    remove_unfinished_files(data);

    LogFile log(data, std::getenv("TALVORI_KQ_LOG") != nullptr);  // who asks for records sees them, too
    Runtime runtime;
    Events events;
    Router router;
    add_damaged_files_request(router, data);  // before anybody reads them
    TabRegistry tabs(runtime, events, data);

    // Windows and pages.
    const Assets assets({kq_packed_files, kq_packed_files_end});
    DesktopCallbacks callbacks;
    prepare_desktop();
    auto application = std::make_unique<QApplication>(argc, argv);
    auto desktop = make_qt_desktop(runtime, callbacks, assets, own_data_folder(data));
    events.connect([&](IpcEvent event) { desktop->deliver(std::move(event)); });
    Windows windows{runtime, *desktop, events, tabs, data};
    Shell shell(router, callbacks, windows, qWebEngineChromiumVersion());
    instance.listen([&](std::vector<std::string> handed_over) {
        std::promise<bool> taken;
        runtime.post([&] { taken.set_value(shell.start_again(handed_over)); });
        return taken.get_future().get();
    });

    auto audio = make_audio_system();
    auto keyboard = make_keyboard();
    Voice voice(router, tabs, *audio, *keyboard);

    // Connections.
    HttpClient http(runtime);
    const auto services = read_services(load_settings(data));
    ServerNicknames nicknames(runtime, std::ref(http), data, services.nicknames);
    AddressResolver addresses(runtime,
                              [&](std::string name) { return nicknames.address_of(std::move(name)); });
    Connections connections(tabs);
    connections.resolve = [&](std::string address) { return addresses.resolve(std::move(address)); };
    connections.pages_are_behind = [&] { return desktop->is_behind(); };
    connections.store_identity = [&](const std::string& id, const Identity& identity) {
        return store_key_offset(data, id, identity);
    };

    // What pages may ask.
    serve_pictures(router, tabs, std::ref(http));
    add_window_requests(router, windows);
    add_poke_window(router, windows);
    add_menu_requests(router, runtime, *desktop, assets.read("/sprite.svg").value_or(""));
    add_connect_request(router, connections, std::string(client_version));
    add_tab_requests(router, tabs);
    add_action_requests(router, tabs);
    add_chat(router, tabs);
    add_bots(router, tabs);
    add_chat_pictures(router, tabs);
    add_link_previews(router, runtime, std::ref(http));
    add_icons(router, windows, tabs);
    add_avatars(router, tabs);
    add_channel_files(router, tabs);
    const Info info{tabs, services.forum};
    add_info_requests(router, info);
    add_permission_requests(router, tabs);
    connections.permission_name = permission_name;
    add_admin_requests(router, tabs);
    OwnNicknames own_nicknames{runtime, std::ref(http), nicknames, data, services.nicknames};
    add_nickname_requests(router, own_nicknames);
    look_up_licences(connections, std::ref(http), services.licence);
    add_profile_requests(router, runtime, *desktop, data);
    const SoundPacks sound_packs(data, QCoreApplication::applicationDirPath().toStdString(),
                                 [&](auto& path) { return assets.read(path); });
    add_sound_packs(router, runtime, *desktop, events, sound_packs,
                    std::bind_front(&VoiceEngine::play_local_sound, &voice.engine));
    add_themes(router, windows, std::ref(http));
    add_catalog(router, runtime, events, std::ref(http), services.catalog, sound_packs, data);
    add_status_items(router, runtime, events, data);
    add_status_news(router, runtime, events, std::ref(http), services, data);
    add_server_list(router, std::ref(http), services.server_list);
    add_activity(router, tabs, std::ref(http), services.games, read_desktop_windows);
    const Reports reports{runtime,          *desktop,      std::ref(http),
                          services.reports, data / "logs", [&] { return log.path(); }};
    add_report_requests(router, reports);
    Updates updates{runtime, events, std::ref(http), services.updates, data, [&] { shell.leave(); }};
    add_update_requests(router, updates);
    for (auto channel : {"voice:stop-mic-level-test", "voice:set-held-keys"}) shell.add_farewell(channel);
    shell.set_microphone_switch([&] { voice.close_microphone(); });

    runtime.spawn(shell.register_with_desktop(assets.read(program_icon).value_or("")));
    runtime.spawn(shell.start(arguments));
    runtime.spawn(shell.keep_tray_icon(assets.read(program_icon).value_or("")));
    log.open();

    std::thread runtime_thread([&] { runtime.run(); });
    int code = application->exec();
    instance.stop_listening();
    run_and_wait(runtime, voice.recording.finish());
    run_and_wait(runtime, leave_all_servers(connections));
    run_and_wait(runtime, end_transfers(runtime));
    runtime.stop();
    runtime_thread.join();
    events.connect({});
    desktop.reset();
    application.reset();  // waits until everything that the pages have stored is on the disk
    // Tasks that still wait need not be taken apart: nothing of theirs outlives the process.
    std::quick_exit(code);
}
