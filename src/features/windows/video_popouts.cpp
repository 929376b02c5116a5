#include "features/windows/video_popouts.h"

#include <algorithm>

#include "base/text.h"
#include "base/translations.h"
#include "features/windows/main_window.h"

namespace kq {
namespace {

constexpr char label_start[] = "channel-video-";
constexpr char title_key[] = "desktop.channelVideoTitle";

struct VideoPopouts {
    std::vector<std::string> untitled;  // labels of pop-outs without a title of their own, the newest last
};

Json state_json(bool ok, bool maximized, bool fullscreen) {
    return {{"ok", ok}, {"maximized", maximized}, {"fullscreen", fullscreen}};
}

void add_popout(Windows& windows, const std::string& label) {
    windows.open.insert(label);
    windows.title_keys[label] = title_key;
    windows.of<VideoPopouts>().untitled.push_back(label);
    windows.scopes(label).window.at_end([&windows, label] {
        if (std::erase(windows.of<VideoPopouts>().untitled, label)) show_main_if_hidden(windows);
    });
    windows.desktop.change_window(label, {.title = lookup_translation(title_key)});
}

void name_popout(Windows& windows, const std::string& label, std::string_view title) {
    title = trim(title);
    if (title.empty() || title == "about:blank") return;
    windows.title_keys.erase(label);
    WindowChange change{.title = std::string(title)};
    if (std::erase(windows.of<VideoPopouts>().untitled, label)) {
        change.minimum_size = {720, 460};
        change.size = {1180, 700};
    }
    windows.desktop.change_window(label, std::move(change));
}

void tell_popout_state(Windows& windows, const std::string& label) {
    const auto& untitled = windows.of<VideoPopouts>().untitled;
    if (std::ranges::find(untitled, label) == untitled.end()) return;
    windows.runtime.spawn([&windows, label]() -> Task<> {
        if (auto state = co_await windows.desktop.window_state(label))
            send_to_window(windows, "main", "app:on-channel-video-window-state-changed",
                           state_json(true, state->maximized, state->fullscreen));
        co_return Result<>();
    });
}

void follow_popout(Windows& windows, const WindowEvent& event) {
    using Kind = WindowEvent::Kind;
    if (event.kind == Kind::popout_opened) add_popout(windows, event.window);
    if (event.kind == Kind::title_changed) name_popout(windows, event.window, event.text);
    if (event.kind == Kind::resized) tell_popout_state(windows, event.window);
    // If the pop-out's page has crashed, the main window's page, which draws into it, has crashed, too.
    // Nothing would draw into the pop-out any more, so close it.
    if (event.kind == Kind::page_died) windows.desktop.close_window(event.window);
}

// Carries out an action like "focus" on the newest pop-out that has no title of its own, and answers with the
// pop-out's new state.
Task<Json> direct_video_window(Windows& windows, std::string window, std::string action) {
    std::optional<WindowState> state;
    const auto& untitled = windows.of<VideoPopouts>().untitled;
    std::string label = untitled.empty() ? "" : untitled.back();
    if (window == "main" && !label.empty()) state = co_await windows.desktop.window_state(label);
    if (!state) co_return state_json(false, false, false);

    bool maximized = state->maximized;
    bool fullscreen = state->fullscreen;
    if (action == "focus") {
        bring_to_front(windows, label);
    } else if (action == "maximize") {
        maximized = true;
    } else if (action == "unmaximize") {
        maximized = fullscreen = false;
    } else if (action == "toggle-maximize") {
        maximized ^= !fullscreen;
        fullscreen = false;
    } else if (action == "exit-fullscreen") {
        fullscreen = false;
    } else if (action == "enter-fullscreen") {
        fullscreen = true;
    } else if (action == "toggle-fullscreen") {
        fullscreen = !fullscreen;
    }
    WindowChange change;
    if (maximized != state->maximized) change.maximized = maximized;
    if (fullscreen != state->fullscreen) change.fullscreen = fullscreen;
    if (change != WindowChange{}) windows.desktop.change_window(label, std::move(change));
    co_return state_json(true, maximized, fullscreen);
}

}  // namespace

std::shared_ptr<const WindowOptions> video_popout_options(const Windows& windows) {
    return std::make_shared<const WindowOptions>(WindowOptions{.label = label_start,
                                                               .world = popout_page(windows.data_dir),
                                                               .title = lookup_translation(title_key),
                                                               .size = {960, 640},
                                                               .minimum_size = {640, 420},
                                                               .background = "#0a0a0c",
                                                               .native_frame = true,
                                                               .comes_back = false});
}

void add_video_popouts(Router& router, Windows& windows) {
    windows.follow([&windows](const WindowEvent& event) {
        if (event.window.starts_with(label_start)) follow_popout(windows, event);
    });
    router.add("app:set-channel-video-window-mode", [&windows](IpcRequest& request) {
        return direct_video_window(windows, request.window, request.text("action"));
    });
}

}  // namespace kq
