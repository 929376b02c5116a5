/*
 * Answers the pages' requests about themes. The handlers share one ThemeDoor, which holds the
 * theme store, the HTTP client and the event channel. Work on the store runs on the pool, and
 * whatever may alter the look goes through `change`, which tells the pages before the request is
 * answered. Downloads go to a temporary file first and are then imported like a local one.
 */
#include "features/content/theme_requests.h"

#include <mutex>

#include "base/text.h"
#include "features/content/downloads.h"
#include "features/content/import_source.h"
#include "features/content/pack_files.h"

namespace kq {
namespace {

// Shared by all handlers. The three references must outlive the router's handlers.
struct ThemeDoor {
    Runtime& runtime;
    Desktop& desktop;
    Events& events;
    const Http http;
    const Themes themes;
    std::mutex telling = {};  // so that the last event has the look that holds

    // Does something on the pool that may change the look, and tells all pages.
    template <class Function>
    auto change(Function function) {
        // `function` is copied into the job, but the callers' lambdas refer to locals of their
        // coroutine. Those stay alive because the caller awaits the job at once.
        return runtime.on_pool([this, function]() {
            auto result = function();
            if (result) {
                std::lock_guard lock(telling);
                // The look is read under the lock, not taken from `result`. If two changes finish
                // together, the event sent last has read the look after both. A failed change
                // sends no event.
                emit_event(events, "theme:on-active-changed", themes.active());
            }
            return result;
        });
    }
};

Task<Json> import_theme(ThemeDoor& door, IpcRequest& request) {
    auto source =
        CO_TRY(co_await choose_import_source(door.desktop, request, "UI-Theme importieren",
                                             {{"Theme", {"zip", "css", "json"}}, {"Alle Dateien", {"*"}}}));
    co_return CO_TRY(co_await door.change([&] { return door.themes.import(source); })).json();
}

// `file` must live until the import has finished, since its destructor deletes the download.
Task<Json> download_theme(ThemeDoor& door, IpcRequest& request) {
    auto offer = CO_TRY(read_offer(request.payload));
    ScratchPath file("tkq-theme-dl");
    CO_TRY(co_await download_offer(
        door.http, offer.address, file.path, [&events = door.events, id = offer.catalog_id](double progress) {
            emit_event(events, "soundpack:on-download-progress", {{"catalogId", id}, {"progress", progress}});
        }));
    co_return CO_TRY(co_await door.change([&] {
        return door.themes.import(file.path, offer.catalog_id, request.text("name"));
    })).json();
}

Task<Json> create_theme(ThemeDoor& door, IpcRequest& request) {
    // A payload that is not a string counts as an empty name, and `create` has to cope with it.
    auto name = request.payload.is_string() ? request.payload.get<std::string>() : "";
    auto theme = CO_TRY(co_await door.change([&] { return door.themes.create(name); }));
    door.desktop.open_with_system(theme.folder.string());
    co_return Json{{"ok", true}, {"path", valid_text(theme.folder.string())}, {"id", theme.id}};
}

Task<Json> open_folder(ThemeDoor& door, IpcRequest& request) {
    auto id = text_or_member(request.payload, "id");
    // If the store knows no folder for this id, themes.folder() is opened instead of failing.
    auto folder = CO_TRY(co_await door.runtime.on_pool(
        [&] { return door.themes.folder_of(id).value_or(door.themes.folder()); }));
    door.desktop.open_with_system(folder.string());
    co_return Json{{"ok", true}, {"path", valid_text(folder.string())}};
}

}  // namespace

void add_themes(Router& router, Runtime& runtime, Desktop& desktop, Events& events, Http http,
                fs::path data) {
    // Each handler holds a share of the door, so it lives as long as the router keeps them.
    // Running requests reach it through their handler, which must therefore not be removed
    // meanwhile.
    auto door =
        std::make_shared<ThemeDoor>(runtime, desktop, events, std::move(http), Themes(std::move(data)));
    router.add("theme:list", [door](IpcRequest&) -> Task<Json> {
        co_return co_await door->runtime.on_pool([&] {
            Json list = Json::array();
            for (const auto& theme : door->themes.installed()) list.push_back(theme.json());
            return list;
        });
    });
    router.add("theme:get-active", [door](IpcRequest&) -> Task<Json> {
        co_return co_await door->runtime.on_pool([&] { return door->themes.active(); });
    });
    router.add("theme:set-active", [door](IpcRequest& request) -> Task<Json> {
        // The answer carries the id that `choose` returned, which need not be the text that was
        // sent.
        auto id = CO_TRY(co_await door->change(
            [&] { return door->themes.choose(text_or_member(request.payload, "id")); }));
        co_return Json{{"ok", true}, {"id", id}};
    });
    router.add("theme:delete", [door](IpcRequest& request) -> Task<Json> {
        // Removing a theme may take away the active one, so this also goes through `change`.
        CO_TRY(co_await door->change(
            [&] { return door->themes.remove(text_or_member(request.payload, "id")); }));
        co_return Json{{"ok", true}};
    });
    router.add("theme:import", [door](IpcRequest& request) { return import_theme(*door, request); });
    router.add("theme:download", [door](IpcRequest& request) { return download_theme(*door, request); });
    router.add("theme:create-from-template",
               [door](IpcRequest& request) { return create_theme(*door, request); });
    router.add("theme:open-folder", [door](IpcRequest& request) { return open_folder(*door, request); });
}

}  // namespace kq
