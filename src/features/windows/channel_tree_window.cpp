#include "features/windows/channel_tree_window.h"

#include "features/windows/main_window.h"
#include "features/windows/view_preferences.h"
#include "platform/desktop_session.h"
#include "session/registry.h"

namespace kq {
namespace {

constexpr char tree_window[] = "channel-tree";

struct ChannelTreeWindow {
    // Set before the tree's own window closes. True = the user has closed the window, so the tree returns to
    // the main window. False = the program ends, so the tree's window opens again at the next start.
    bool docks = false;
    // the user's desktop session ends, so the window must open again at the next start
    bool is_end_of_session = false;
};

void tell_main_page(Windows& windows, bool popped_out) {
    send_to_window(windows, "main", "app:on-channel-tree-popout-changed", {{"open", popped_out}});
}

// Stores in the settings whether the channel tree has its own window, and tells the main window's page.
void set_channel_tree_popped_out(Windows& windows, bool popped_out) {
    tell_main_page(windows, popped_out);
    auto view = change_view_preferences(windows.tabs.settings, {{"channelTreePoppedOut", popped_out}});
    if (view.after != view.before) emit_event(windows.events, "app:on-view-preferences-changed", view.after);
}

void dock_channel_tree(Windows& windows) {
    auto& tree = windows.of<ChannelTreeWindow>();
    if (!std::exchange(tree.docks, false)) return;
    if (tree.is_end_of_session) return tell_main_page(windows, false);
    set_channel_tree_popped_out(windows, false);
    show_main_if_hidden(windows);
}

}  // namespace

Task<> open_channel_tree_window(Windows& windows, bool takes_focus) {
    if (windows.open.contains(tree_window)) {
        if (takes_focus) bring_to_front(windows, tree_window);
        co_return Result<>();
    }
    auto request = window_request(windows, tree_window);
    request.takes_focus = takes_focus;
    request.at_end = [&windows] { dock_channel_tree(windows); };
    CO_TRY(co_await open_window(windows, std::move(request)));
    windows.desktop.change_window(tree_window, {.keep_on_close = true});
    windows.of<ChannelTreeWindow>() = {};
    set_channel_tree_popped_out(windows, true);
    co_return Result<>();
}

void close_channel_tree_window(Windows& windows) {
    if (!windows.open.contains(tree_window)) return;
    windows.of<ChannelTreeWindow>().docks = true;
    windows.desktop.close_window(tree_window);
}

void add_channel_tree_window(Router& router, Windows& windows) {
    const Json ok{{"ok", true}};
    windows.add({.label = tree_window,
                 .size = {340, 620},
                 .minimum = {260, 360},
                 .title = "channelTree.title",
                 .background = "#23272e",
                 .opened_by_feature = true});
    windows.follow([&windows](const WindowEvent& event) {
        if (event.window != tree_window || event.kind != WindowEvent::Kind::close_requested) return;
        windows.runtime.spawn([&windows]() -> Task<> {
            const bool is_end = *co_await windows.runtime.on_thread(is_session_ending);
            windows.of<ChannelTreeWindow>().is_end_of_session = is_end;
            close_channel_tree_window(windows);
            co_return Result<>();
        });
    });
    router.add("app:open-channel-tree-window", [&windows, ok](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await open_channel_tree_window(windows));
        co_return ok;
    });
    router.add("app:close-channel-tree-window", [&windows, ok](IpcRequest&) -> Task<Json> {
        close_channel_tree_window(windows);
        co_return ok;
    });
    router.add("app:get-channel-tree-popout-state", [&windows](IpcRequest&) -> Task<Json> {
        co_return Json{{"open", windows.open.contains(tree_window)}};
    });
}

}  // namespace kq
