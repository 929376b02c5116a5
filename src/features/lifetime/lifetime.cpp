#include "features/lifetime/lifetime.h"

#include <algorithm>

#include "base/log.h"
#include "desktop/assets.h"
#include "features/features.h"
#include "features/lifetime/connect_links.h"
#include "features/lifetime/lost_page.h"
#include "features/lifetime/quit.h"
#include "features/program.h"
#include "features/windows/main_window.h"
#include "features/windows/view_preferences.h"
#include "platform/desktop_entry.h"
#include "platform/keyboard.h"
#include "session/mute.h"

namespace kq {
namespace {

constexpr std::string_view autostart_file = "autostart.json", activation = "--activation=";

// Whether the program shows only the tray icon when it starts at login.
bool starts_hidden(const fs::path& data_dir) {
    return flag_at(read_json_file(data_dir, autostart_file), "startHidden");
}

Json autostart_state(const fs::path& data_dir) {
    return {{"supported", true}, {"enabled", starts_at_login()}, {"startHidden", starts_hidden(data_dir)}};
}

Result<Json> change_autostart(const fs::path& data_dir, const Json& payload) {
    Result<> stored;
    bool hidden = starts_hidden(data_dir);
    if (flag_at(payload, "startHidden", hidden) != hidden)
        stored = write_json_file(data_dir, autostart_file, {{"startHidden", !hidden}});
    // Write or delete the autostart entry even if the setting seems unchanged. The setting is also shown as
    // "off" if there is an entry with an outdated path to the program. That entry must be deleted.
    if (const Json* enabled = member(payload, "enabled"); enabled && enabled->is_boolean())
        if (auto set = set_start_at_login(*enabled); !set) {
            log_warning("[autostart] login item update failed: " + set.error().text);
            stored = set;
        }
    if (!stored) return fail("failure.settingsNotSaved", {{"reason", stored.error()}});
    return autostart_state(data_dir);
}

bool has(const std::vector<std::string>& arguments, std::string_view wanted) {
    return std::ranges::find(arguments, wanted) != arguments.end();
}

bool follows_update(const std::vector<std::string>& arguments) {
    return std::ranges::any_of(arguments, [](auto& each) { return each.starts_with(update_end); });
}

// Waits for the tray icon: at login the desktop's panel may start later than the program.
boost::asio::awaitable<bool> find_tray(Windows& windows) {
    const Time end = windows.runtime.now() + seconds(10);
    while (!windows.has_tray_icon && co_await windows.tray_icon_came.wait(end));
    co_return windows.has_tray_icon;
}

}  // namespace

void add_lifetime(Program& program) {
    Router& router = program.router;
    Windows& windows = program.windows;
    auto& links = program.keep<ConnectLinks>(windows);
    program.on_start.push_back([&links](auto& arguments) { links.accept(arguments); });
    auto& quit = program.keep<Quit>(windows);
    auto& lost_page = program.keep<LostPage>(windows, quit);
    lost_page.close_microphone =
        quit.close_microphone = [&tabs = program.tabs] { return mute_unasked(tabs); };
    program.callbacks.end_wanted = [&quit] { quit.leave(); };
    windows.follow([&](const WindowEvent& event) {
        quit.follow_window_event(event);
        lost_page.follow_window_event(event);
    });

    auto answer = [&](std::string channel, auto work) {
        router.add(std::move(channel),
                   [work](IpcRequest& request) -> Task<Json> { co_return work(request); });
    };
    // Adds a handler for a request that reads or writes files. `work` gets the data folder and the request's
    // payload, and runs on the thread pool.
    auto answer_from_pool = [&](std::string channel, auto work) {
        router.add(std::move(channel), [&windows, work](IpcRequest& request) -> Task<Json> {
            co_return co_await windows.runtime.on_pool(
                [work, dir = windows.data_dir, payload = request.payload]() -> Result<Json> {
                    return work(dir, payload);
                });
        });
    };

    answer("app:quit", [&](auto&) { return quit.leave(), Json(); });
    answer("app:confirm-quit", [&](IpcRequest& request) {
        quit.answer(request.flag("quit"));
        if (request.flag("tray")) hide_main_window(windows);
        return Json();
    });
    answer("app:hold-quit", [&](IpcRequest& request) {
        quit.set_unsaved(request.window, request.flag("on"));
        return Json();
    });
    answer("app:get-pending-connect-url", [&](IpcRequest& request) {
        auto link = links.take(request.window);
        return link ? connect_link_json(*link) : Json();
    });
    answer("app:read-connect-link", [](IpcRequest& request) {
        auto link = parse_connect_link(request.text("text"));
        return link ? connect_link_json(*link) : Json();
    });
    router.add("app:install-from-portable", [](IpcRequest&) -> Task<Json> {
        co_return fail(
            "Der Installer wurde nicht gefunden. Bitte TalvoriKQ-Setup.exe neben die portable Version "
            "legen.");
    });
    answer_from_pool("app:get-autostart",
                     [](const fs::path& data_dir, const Json&) { return autostart_state(data_dir); });
    answer_from_pool("app:set-autostart", change_autostart);
}

Task<> open_windows(Program& program, std::vector<std::string> arguments) {
    Windows& windows = program.windows;
    for (auto& follower : program.on_start) follower(arguments);
    const bool by_entry = has(arguments, "--autostart"), by_session = has(arguments, "-session");
    bool hidden = false;
    if ((by_entry || by_session) && !std::ranges::any_of(arguments, is_connect_link))
        hidden = *co_await windows.runtime.on_pool([by_entry, dir = windows.data_dir] {
            return starts_hidden(dir) && (by_entry || starts_at_login());
        });
    // After an update no window takes the focus. The update has taken a while, so the user may be working in
    // another program by now.
    const bool is_updated = follows_update(arguments);
    CO_TRY(co_await restore_windows(windows, hidden || is_updated));
    if (is_updated)
        show_main_unasked(windows, true);
    else if (!hidden)
        bring_to_front(windows, "main");
    else if (!co_await find_tray(windows))
        show_main_unasked(windows, false);
    co_return Result<>();
}

std::vector<std::string> with_activation(std::vector<std::string> arguments) {
    for (auto variable : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})
        if (auto* token = std::getenv(variable); token && *token) {
            arguments.push_back(std::string(activation) + token);
            break;
        }
    return arguments;
}

bool handle_second_start(Program& program, const std::vector<std::string>& arguments) {
    if (program.get<Quit>().is_leaving()) return false;
    for (auto& follower : program.on_start) follower(arguments);
    for (auto& argument : arguments)
        if (argument.starts_with(activation))
            program.desktop.use_activation(argument.substr(activation.size()));
    // A second start brings the main window to the front, but not if it is a start at login or after an
    // update. At login some desktops start this program twice: once because it ran at the last logout, and
    // once because the user has chosen it for the autostart.
    if (!follows_update(arguments) && !has(arguments, "--autostart") && !has(arguments, "-session"))
        program.runtime.spawn(focus_main_window(program.windows));
    return true;
}

Task<> register_with_desktop(Program& program) {
    std::map<int, std::string> icons;  // PNG files, by their height in pixels
    for (int height : {48, 128})
        icons[height] = program.read_asset("/brand/logo-" + std::to_string(height) + ".png").value_or("");
    auto registered =
        co_await program.runtime.on_pool([icons] { return register_program(program_file(), icons); });
    if (!registered) log_warning("protocol registration: " + registered.error().text);
    program.keyboard.program_is_registered();
    co_return Result<>();
}

}  // namespace kq
