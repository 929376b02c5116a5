#include "features/windows/channel_tree_window.h"

#include "features/windows/view_preferences.h"

namespace kq {

Task<> open_channel_tree_window(Windows& windows) {
    if (windows.open.contains("channel-tree")) {
        bring_to_front(windows, "channel-tree");
        co_return Result<>();
    }
    CO_TRY(co_await open_window(windows, window_request("channel-tree")));
    windows.desktop.change_window("channel-tree", {.keep_on_close = true});
    windows.docks_channel_tree = false;
    set_channel_tree_popped_out(windows, true);
    co_return Result<>();
}

void close_channel_tree_window(Windows& windows) {
    if (!windows.open.contains("channel-tree")) return;
    windows.docks_channel_tree = true;
    windows.desktop.close_window("channel-tree");
}

void set_channel_tree_popped_out(Windows& windows, bool popped_out) {
    send_to_window(windows, "main", "app:on-channel-tree-popout-changed", {{"open", popped_out}});
    windows.runtime.spawn([&windows, popped_out]() -> Task<> {
        auto view = CO_TRY(co_await change_view_preferences(windows, {{"channelTreePoppedOut", popped_out}}));
        if (view.after != view.before)
            emit_event(windows.events, "app:on-view-preferences-changed", view.after);
        co_return Result<>();
    });
}

}  // namespace kq
