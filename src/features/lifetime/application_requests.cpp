#include "features/lifetime/application_requests.h"

#include <sys/utsname.h>

#include <QString>

#include "base/build_info.h"
#include "base/log.h"
#include "base/settings.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/windows/links.h"
#include "features/windows/main_window.h"
#include "platform/desktop_entry.h"

// See CMakeLists.txt.
extern "C" const char kq_notes_de[], kq_notes_de_end[], kq_notes_en[], kq_notes_en_end[];
extern "C" const char kq_packages[], kq_packages_end[];

namespace kq {
namespace {

constexpr std::string_view autostart_file = "autostart.json";

std::string system_name() {
    std::string name = "Linux";
    for (std::string_view line : split(read_file("/etc/os-release").value_or(""), '\n'))
        if (line.starts_with("PRETTY_NAME=")) {
            name = line.substr(12);
            replace_all(name, "\"", "");
        }
    utsname system{};
    ::uname(&system);
    return name + " (Build " + system.release + ")";
}

Json about(const fs::path& data_dir, const std::string& browser_version) {
    utsname system{};
    ::uname(&system);
    return {{"productName", product_name},
            {"version", client_version},
            {"protocolVersion", client_version},
            {"buildTimestamp", build_timestamp},
            {"timestamp", build_timestamp},
            {"buildIndex", 0},
            {"buildType", "release"},
            {"channel", update_channel(load_settings(data_dir))},
            {"electronVersion", ""},
            {"shellVersion", std::string("Qt ") + qVersion()},
            {"webviewVersion", browser_version},
            {"os", system_name()},
            {"arch", system.machine},
            {"packages", parse_json({kq_packages, kq_packages_end}).value_or(Json::object())},
            {"isPortable", false},
            {"installAvailable", false}};
}

Json autostart_state(const fs::path& data_dir) {
    return {{"supported", true}, {"enabled", starts_at_login()}, {"startHidden", starts_hidden(data_dir)}};
}

Json change_autostart(const fs::path& data_dir, const Json& payload) {
    bool hidden = starts_hidden(data_dir);
    if (flag_at(payload, "startHidden", hidden) != hidden) {
        auto written = write_json_file(data_dir, autostart_file, {{"startHidden", !hidden}});
        if (!written) log_warning("[autostart] not stored: " + written.error().text);
    }
    // Also when it seems so already: an entry for a place that the program has left reads as "off".
    if (const Json* enabled = member(payload, "enabled"); enabled && enabled->is_boolean())
        if (auto set = set_start_at_login(*enabled); !set)
            log_warning("[autostart] login item update failed: " + set.error().text);
    return autostart_state(data_dir);
}

}  // namespace

bool starts_hidden(const fs::path& data_dir) {
    return flag_at(read_json_file(data_dir, autostart_file), "startHidden");
}

std::string release_notes(std::string_view language) {
    bool german = ascii_lower(language).starts_with("de");
    std::string notes =
        german ? std::string(kq_notes_de, kq_notes_de_end) : std::string(kq_notes_en, kq_notes_en_end);
    replace_all(notes, "\n", "\r\n");
    return "\uFEFF" + notes;
}

void add_application_requests(Router& router, Windows& windows, Quit& quit, ConnectLinks& links,
                              std::string browser_version) {
    auto answer = [&](std::string channel, auto work) {
        router.add(std::move(channel),
                   [work](IpcRequest& request) -> Task<Json> { co_return work(request); });
    };
    // For what reads or writes files; `work` gets the payload.
    auto answer_from_pool = [&](std::string channel, auto work) {
        router.add(std::move(channel), [&windows, work](IpcRequest& request) -> Task<Json> {
            co_return co_await windows.runtime.on_pool(
                [work, dir = windows.data_dir, payload = request.payload]() -> Json {
                    return work(dir, payload);
                });
        });
    };

    answer("app:quit", [&quit](auto&) { return quit.leave(), Json(); });
    answer("app:confirm-quit", [&quit, &windows](IpcRequest& request) {
        quit.answer(request.flag("quit"));
        if (request.flag("tray")) hide_main_window(windows);
        return Json();
    });
    answer("app:get-pending-connect-url", [&links](IpcRequest& request) {
        auto link = links.take(request.window);
        return link ? connect_link_json(*link) : Json();
    });
    // The favourites that connect by themselves do so once, and not after every reload of the page.
    answer("app:consume-startup-auto-connect",
           [started = std::make_shared<bool>(false)](IpcRequest& request) {
               return Json(request.window == "main" && !std::exchange(*started, true));
           });
    router.add("app:install-from-portable", [](IpcRequest&) -> Task<Json> {
        co_return fail(
            "Der Installer wurde nicht gefunden. Bitte TalvoriKQ-Setup.exe neben die portable Version "
            "legen.");
    });
    answer("app:get-system-locale", [](auto&) { return Json(system_locale()); });
    answer("app:sync-application-language", [&windows](IpcRequest& request) {
        auto language = request.text("language");
        auto before = current_locale();
        set_locale(language.empty() ? system_locale() : resolve_language(language));
        auto code = current_locale();
        emit_event(windows.events, "app:on-application-language-changed", {{"language", code}});
        // Every new page says this, and would take away the title that its window has just been given.
        if (code != before) retitle_windows(windows);
        return Json{{"ok", true}, {"language", code}};
    });
    answer("app:get-changelog", [](IpcRequest& request) {
        return Json(release_notes(request.payload.is_string() ? request.payload.get<std::string>() : "de"));
    });
    answer("app:open-external", [&windows](IpcRequest& request) {
        if (request.payload.is_string()) open_outside(windows.desktop, request.payload.get<std::string>());
        return Json();
    });
    answer("app:get-version", [](auto&) {
        return Json{{"version", client_version}, {"timestamp", build_timestamp}, {"name", product_name}};
    });
    answer("native:get-status", [](auto&) {
        return Json{{"connection", true}, {"voice", true},       {"dns", true},
                    {"ppt", true},        {"nativeVoice", true}, {"product", product_name}};
    });
    answer("native:smoke-test", [](auto&) { return Json{{"ok", true}}; });
    answer_from_pool("app:get-about-info", [browser_version](const fs::path& data_dir, const Json&) {
        return about(data_dir, browser_version);
    });
    answer_from_pool("app:get-autostart",
                     [](const fs::path& data_dir, const Json&) { return autostart_state(data_dir); });
    answer_from_pool("app:set-autostart", change_autostart);
}

}  // namespace kq
