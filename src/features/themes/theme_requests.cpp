#include <mutex>

#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/content/downloads.h"
#include "features/content/import_source.h"
#include "features/content/pack_files.h"
#include "features/features.h"
#include "features/program.h"
#include "features/themes/themes.h"
#include "features/windows/windows.h"

namespace kq {
namespace {

// If a window crashes within the time `soon` after the user has chosen a theme, the theme is probably the
// cause, and is switched off. If a window crashes later, the theme is switched off only after a second crash
// within `a_while`.
constexpr seconds soon{30};
constexpr std::chrono::minutes a_while{10};
// If several windows crash within this time, they count as one crash: the cause may be an error in the
// browser, not the theme.
constexpr seconds a_moment{1};

struct ThemeService {
    Runtime& runtime;
    Desktop& desktop;
    Events& events;
    const Http http;
    const fs::path data;
    const Themes themes{data};
    std::mutex telling = {};  // keeps events in order, so that the last event names the active theme
    // When the theme was last changed (`chosen`), and when a window has last crashed since then (`died`).
    std::optional<Time> chosen = {}, died = {};

    // Runs a function that may change the active theme, and tells all pages. The function gets its own
    // thread, because reading the files of an import may take long.
    template <class Function>
    auto change(Function function) {
        chosen = runtime.now();
        died.reset();
        return runtime.on_thread([this, function]() {
            auto result = function();
            if (result) {
                std::lock_guard lock(telling);
                emit_event(events, "theme:on-active-changed", themes.active());
            }
            return result;
        });
    }
};

// Whether the theme is probably the reason why a window has crashed or hangs. A window can also hang because
// other pages block the whole program (`WindowEvent::by_others`). Then the theme is not the reason.
bool is_to_blame(ThemeService& service, const WindowEvent& event) {
    if (event.kind == WindowEvent::Kind::page_stuck) return true;
    if (event.kind != WindowEvent::Kind::page_died || event.text == WindowEvent::by_others) return false;
    auto now = service.runtime.now();
    if (service.chosen && now - *service.chosen < soon) return true;
    if (service.died && now - *service.died < a_moment) return false;
    auto before = std::exchange(service.died, now);
    return before && now - *before < a_while;
}

Task<> switch_theme_off(ThemeService& service) {
    auto stopped = *co_await service.runtime.on_pool([&] { return service.themes.active(); });
    auto id = text_at(stopped, "id");
    if (id.empty()) co_return Result<>();
    log_warning("[theme] a window has died of " + id + ": our own look takes its place");
    CO_TRY(co_await service.change([&] { return service.themes.choose(""); }));
    co_await service.desktop.show_message(
        {.kind = MessageDialog::Kind::warning,
         .window = "main",
         .title = lookup_translation("themes.title"),
         .text = lookup_translation("themes.gaveWay", {{"name", text_at(stopped, "name")}}),
         .buttons = {lookup_translation("common.close")}});
    co_return Result<>();
}

Task<Json> import_theme(ThemeService& service, IpcRequest& request) {
    auto source = CO_TRY(co_await choose_import_source(service.desktop, request,
                                                       lookup_translation("themes.importTitle"),
                                                       {"Theme", {"zip", "css", "json"}}));
    co_return CO_TRY(co_await service.change([&] { return service.themes.import(source); })).json();
}

Task<Json> download_theme(ThemeService& service, IpcRequest& request) {
    auto offer = CO_TRY(read_offer(request.payload));
    ScratchPath file(service.data, "tkq-theme-dl");
    CO_TRY(co_await download_offer(service.http, offer.address, file.path,
                                   [&events = service.events, id = offer.catalog_id](double progress) {
                                       emit_event(events, "soundpack:on-download-progress",
                                                  {{"catalogId", id}, {"progress", progress}});
                                   }));
    co_return CO_TRY(co_await service.change([&] {
        return service.themes.import(file.path, offer.catalog_id, request.text("name"));
    })).json();
}

Task<Json> create_theme(ThemeService& service, IpcRequest& request) {
    auto name = request.payload.is_string() ? request.payload.get<std::string>() : "";
    auto theme = CO_TRY(co_await service.change([&] { return service.themes.create(name); }));
    // If the folder cannot be opened, ignore the error, because the theme was created anyway.
    co_await service.desktop.open_folder(theme.folder);
    co_return Json{{"ok", true}, {"path", valid_text(theme.folder.string())}, {"id", theme.id}};
}

Task<Json> open_folder(ThemeService& service, IpcRequest& request) {
    auto id = text_or_member(request.payload, "id");
    auto folder = CO_TRY(co_await service.runtime.on_pool(
        [&] { return service.themes.folder_of(id).value_or(service.themes.folder()); }));
    CO_TRY(co_await service.desktop.open_folder(folder));
    co_return Json{{"ok", true}, {"path", valid_text(folder.string())}};
}

}  // namespace

// Serves the requests "theme:...". If a request may have changed the look, the event
// "theme:on-active-changed" comes before its answer. When a theme makes a window crash or hang, the program's
// own look takes its place.
void add_themes(Program& program) {
    Router& router = program.router;
    Windows& windows = program.windows;
    auto http = limit_http_reach(program.runtime, program.http, program.services.catalog);
    auto service = std::make_shared<ThemeService>(program.runtime, program.desktop, program.events,
                                                  std::move(http), program.data);
    windows.follow([service, &windows](const WindowEvent& event) {
        // Only our own pages use the theme, so ignore crashes of other windows, like those of plugins.
        if (windows.has_own_page(event.window) && is_to_blame(*service, event))
            service->runtime.spawn(switch_theme_off(*service));
    });
    remove_unfinished_packs(service->themes.folder());
    router.add("theme:list", [service](IpcRequest&) -> Task<Json> {
        co_return co_await service->runtime.on_pool([&] {
            Json list = Json::array();
            for (const auto& theme : service->themes.installed()) list.push_back(theme.json());
            return list;
        });
    });
    router.add("theme:get-active", [service](IpcRequest&) -> Task<Json> {
        co_return co_await service->runtime.on_pool([&] { return service->themes.active(); });
    });
    router.add("theme:set-active", [service](IpcRequest& request) -> Task<Json> {
        auto id = CO_TRY(co_await service->change(
            [&] { return service->themes.choose(text_or_member(request.payload, "id")); }));
        co_return Json{{"ok", true}, {"id", id}};
    });
    router.add("theme:delete", [service](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await service->change(
            [&] { return service->themes.remove(text_or_member(request.payload, "id")); }));
        co_return Json{{"ok", true}};
    });
    router.add("theme:import", [service](IpcRequest& request) { return import_theme(*service, request); });
    router.add("theme:download",
               [service](IpcRequest& request) { return download_theme(*service, request); });
    router.add("theme:create-from-template",
               [service](IpcRequest& request) { return create_theme(*service, request); });
    router.add("theme:open-folder",
               [service](IpcRequest& request) { return open_folder(*service, request); });
}

}  // namespace kq
