#include "features/windows/view_preferences.h"

#include "base/log.h"
#include "features/windows/channel_tree_window.h"
#include "features/windows/main_window.h"
#include "session/registry.h"

namespace kq {

Json read_view_preferences(const Settings& settings) {
    Json view = default_view_preferences();
    if (auto stored = member(settings.all(), "view"); stored && stored->is_object()) view.update(*stored);
    return view;
}

ViewChange change_view_preferences(Settings& settings, const Json& patch) {
    ViewChange view{.before = read_view_preferences(settings), .after = {}};
    view.after = view.before;
    if (patch.is_object()) view.after.update(patch);
    settings.set("view", view.after);
    return view;
}

Task<Json> patch_view_preferences(Windows& windows, Json patch) {
    auto change = change_view_preferences(windows.tabs.settings, patch);
    emit_event(windows.events, "app:on-view-preferences-changed", change.after);
    bool was_popped_out = flag_at(change.before, "channelTreePoppedOut");
    bool is_popped_out = flag_at(change.after, "channelTreePoppedOut");
    if (is_popped_out && !was_popped_out) {
        if (auto opened = co_await open_channel_tree_window(windows); !opened)
            log_warning("[channel-tree] " + opened.error().text);
    } else if (was_popped_out && !is_popped_out) {
        close_channel_tree_window(windows);
    }
    co_return change.after;
}

Task<> restore_windows(Windows& windows, bool unasked) {
    if (auto opened = co_await open_main_window(windows); !opened)
        log_warning("[main] " + opened.error().text);
    Json view = read_view_preferences(windows.tabs.settings);
    if (flag_at(view, "channelTreePoppedOut") && unasked) {
        // Open the channel tree's window only when the main window gets the focus for the first time. The
        // channel tree's window does not take the focus.
        windows.follow([&windows, has_come = false](const WindowEvent& event) mutable {
            if (event.window != "main" || event.kind != WindowEvent::Kind::focused) return;
            if (!std::exchange(has_come, true))
                windows.runtime.spawn(open_channel_tree_window(windows, false));
        });
    } else if (flag_at(view, "channelTreePoppedOut")) {
        if (auto opened = co_await open_channel_tree_window(windows); !opened)
            log_warning("[channel-tree] " + opened.error().text);
    } else if (!flag_at(view, "showInfoPanel", true)) {
        CO_TRY(co_await fit_main_window(windows));
    }
    co_return Result<>();
}

}  // namespace kq
