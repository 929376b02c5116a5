// Builds the parts and connects them.

#include <QtWebEngineCore/qtwebenginecoreglobal.h>

#include <QApplication>
#include <cstdlib>
#include <future>
#include <iostream>
#include <memory>
#include <thread>

#include "base/build_info.h"
#include "base/log_file.h"
#include "base/settings.h"
#include "connection/connections.h"
#include "connection/server_address.h"
#include "connection/server_nicknames.h"
#include "desktop/qt/qt_desktop.h"
#include "desktop/single_instance.h"
#include "features/chat/chat.h"
#include "features/info/info.h"
#include "features/info/licences.h"
#include "features/profiles/identities.h"
#include "features/profiles/profiles.h"
#include "features/server/server_requests.h"
#include "features/shell/shell.h"
#include "ipc/router.h"
#include "session/current_tab.h"
#include "session/mute.h"
#include "session/voice_routing.h"
#include "voice/talk_keys.h"
#include "voice/voice_requests.h"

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

}  // namespace

int main(int argc, char** argv) {
    const fs::path data = data_dir();
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    SingleInstance instance(session_folder().value_or(data), arguments);
    if (instance.role == SingleInstance::Role::handed_over) return 0;
    if (instance.role == SingleInstance::Role::no_answer) {
        std::cerr << "Talvori KQ is running already, but does not answer.\n";
        return 1;
    }

    LogFile log(data, std::getenv("TALVORI_KQ_LOG") != nullptr);  // who asks for records sees them, too
    Runtime runtime;
    Events events;
    Router router;
    TabRegistry tabs(runtime, events, data);

    // Windows and pages.
    const Assets assets({kq_packed_files, kq_packed_files_end});
    DesktopCallbacks callbacks;
    prepare_desktop();
    auto application = std::make_unique<QApplication>(argc, argv);
    auto desktop = make_qt_desktop(runtime, callbacks, assets, data);
    events.connect([&](IpcEvent event) { desktop->deliver(std::move(event)); });
    Windows windows{runtime, *desktop, events, tabs, data};
    Shell shell(router, callbacks, windows, qWebEngineChromiumVersion());
    instance.listen([&](std::vector<std::string> handed_over) {
        runtime.post([&, handed_over] { shell.start_again(handed_over); });
    });

    // The voice engine speaks from its own threads.
    auto audio = make_audio_system();
    VoiceEngine voice(
        *audio, data,
        {.uplink =
             [&](UplinkFrame frame) {
                 runtime.post([&, frame = std::move(frame)] { forward_voice_uplink(tabs, frame); });
             },
         .talk = [&](TalkUpdate update) { runtime.post([&, update] { apply_talk_update(tabs, update); }); },
         .event = [&](std::string channel,
                      Json payload) { emit_event(events, std::move(channel), std::move(payload)); }});
    auto keyboard = make_keyboard();
    TalkKeys talk_keys(runtime, voice, *keyboard, [&](auto& unique_ids, auto& channel_ids) {
        return resolve_whisper_targets(tabs, unique_ids, channel_ids);
    });
    tabs.voice = {
        .apply_routing = [&](const VoiceRouting& routing) { voice.apply_routing(routing); },
        .remove_connection = [&](const std::string& id) { voice.remove_connection(id); },
        .talking_clients = [&](const std::string& id) { return voice.talking_clients(id); },
        .is_transmitting = [&] { return voice.is_transmitting(); },
        .play = [&](const std::string& id, VoicePacket packet) { voice.receive(id, std::move(packet)); },
        .forget_whisper = [&] { talk_keys.forget_whisper(); }};
    sync_voice_routing(tabs);
    runtime.spawn(sweep_talking_clients(tabs));

    // Connections.
    HttpClient http(runtime);
    const auto services = read_services(load_settings(data));
    ServerNicknames nicknames(runtime, std::ref(http), data, services.nicknames);
    AddressResolver addresses(runtime,
                              [&](std::string name) { return nicknames.address_of(std::move(name)); });
    Connections connections(tabs);
    connections.resolve = [&](std::string address) { return addresses.resolve(std::move(address)); };
    connections.store_identity = [&](const std::string& id, const Identity& identity) {
        return store_key_offset(data, id, identity);
    };

    // What pages may ask.
    add_window_requests(router, windows);
    add_connect_request(router, connections, std::string(client_version));
    add_tab_requests(router, tabs);
    add_action_requests(router, tabs);
    add_chat(router, tabs);
    const Info info{tabs, services.forum};
    add_info_requests(router, info);
    look_up_licences(connections, std::ref(http), services.licence);
    add_profile_requests(router, runtime, *desktop, data);
    add_voice_requests(router, runtime, voice, data,
                       {.set_muted = [&](bool muted) { set_input_muted(tabs, muted); },
                        .set_deafened = [&](bool deafened) { set_output_muted(tabs, deafened); },
                        .active_connection = [&] { return tabs.active.value_or(""); },
                        .current_connection =
                            [&](const IpcRequest& request) {
                                auto tab = find_current_tab(tabs, request);
                                return tab ? tab->session.id : "";
                            }});
    add_talk_key_requests(router, voice, talk_keys);
    shell.add_farewell("voice:stop-mic-level-test");

    runtime.spawn(shell.register_with_desktop(assets.read(program_icon).value_or("")));
    runtime.spawn(shell.start(arguments));
    log.open();

    std::thread runtime_thread([&] { runtime.run(); });
    int code = application->exec();
    run_and_wait(runtime, leave_all_servers(connections));
    runtime.stop();
    runtime_thread.join();
    events.connect({});
    desktop.reset();
    application.reset();  // waits until everything that the pages have stored is on the disk
    // Tasks that still wait need not be taken apart: nothing of theirs outlives the process.
    std::quick_exit(code);
}
