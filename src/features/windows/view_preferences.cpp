#include "features/windows/view_preferences.h"

#include "base/log.h"
#include "base/settings.h"
#include "features/windows/channel_tree_window.h"
#include "features/windows/main_window.h"

namespace kq {
namespace {

// The stored ones over the defaults.
Json view_of(const Json& settings) {
    Json view = default_view_preferences();
    if (const Json* stored = member(settings, "view"); stored && stored->is_object()) view.update(*stored);
    return view;
}

// What a full disk has not taken. It counts all the same, and is stored with the next change.
struct Unsaved {
    Json members = Json::object();
};

}  // namespace

Task<Json> read_view_preferences(Windows& windows) {
    co_return co_await windows.runtime.on_pool(
        [dir = windows.data_dir, unsaved = windows.of<Unsaved>().members] {
            Json view = view_of(load_settings(dir));
            view.update(unsaved);
            return view;
        });
}

Task<ViewChange> change_view_preferences(Windows& windows, Json patch) {
    Json& unsaved = windows.of<Unsaved>().members;
    if (patch.is_object()) unsaved.update(patch);
    const Json wanted = unsaved;
    auto view = CO_TRY(co_await windows.runtime.on_pool([&, dir = windows.data_dir]() -> Result<ViewChange> {
        std::optional<ViewChange> view;
        auto change = [&](Json& settings) {
            view = {.before = view_of(settings), .after = view_of(settings)};
            view->after.update(wanted);
            settings["view"] = view->after;
        };
        auto stored = update_json_file(dir, "settings.json", change,
                                       [](const Json& settings) { return settings.is_object(); });
        if (!view) return std::unexpected(stored.error());
        if (!stored) view->stored = fail("failure.settingsNotSaved", {{"reason", stored.error()}});
        return *view;
    }));
    if (view.stored)
        for (auto& [name, value] : wanted.items())
            if (auto newest = unsaved.find(name); newest != unsaved.end() && *newest == value)
                unsaved.erase(newest);
    co_return view;
}

Task<> save_view_preferences(Windows& windows) {
    if (windows.of<Unsaved>().members.empty()) co_return Result<>();
    co_return CO_TRY(co_await change_view_preferences(windows, Json::object())).stored;
}

Task<Json> patch_view_preferences(Windows& windows, Json patch) {
    auto change = CO_TRY(co_await change_view_preferences(windows, std::move(patch)));
    emit_event(windows.events, "app:on-view-preferences-changed", change.after);
    bool was_popped_out = flag_at(change.before, "channelTreePoppedOut");
    bool is_popped_out = flag_at(change.after, "channelTreePoppedOut");
    if (is_popped_out && !was_popped_out) {
        if (auto opened = co_await open_channel_tree_window(windows); !opened)
            log_warning("[channel-tree] " + opened.error().text);
    } else if (was_popped_out && !is_popped_out) {
        close_channel_tree_window(windows);
    }
    CO_TRY(std::move(change.stored));
    co_return change.after;
}

Task<> restore_windows(Windows& windows) {
    if (auto opened = co_await open_main_window(windows); !opened)
        log_warning("[main] " + opened.error().text);
    Json view = CO_TRY(co_await read_view_preferences(windows));
    if (flag_at(view, "channelTreePoppedOut")) {
        if (auto opened = co_await open_channel_tree_window(windows); !opened)
            log_warning("[channel-tree] " + opened.error().text);
    } else if (!flag_at(view, "showInfoPanel", true)) {
        CO_TRY(co_await fit_main_window(windows));
    }
    co_return Result<>();
}

}  // namespace kq
