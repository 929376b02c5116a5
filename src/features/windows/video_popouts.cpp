#include "features/windows/video_popouts.h"

#include <algorithm>

#include "base/text.h"
#include "base/translations.h"

namespace kq {
namespace {

constexpr char label_start[] = "channel-video-";

Json state_json(bool ok, bool maximized, bool fullscreen) {
    return {{"ok", ok}, {"maximized", maximized}, {"fullscreen", fullscreen}};
}

}  // namespace

bool is_video_popout(std::string_view label) {
    return label.starts_with(label_start);
}

std::shared_ptr<const WindowOptions> video_popout_options() {
    return std::make_shared<const WindowOptions>(
        WindowOptions{.label = label_start,
                      .title = lookup_translation("desktop.channelVideoTitle"),
                      .size = {960, 640},
                      .minimum_size = {640, 420},
                      .background = "#0a0a0c",
                      .native_frame = true});
}

void add_video_popout(Windows& windows, std::string label) {
    windows.open.insert(label);
    windows.video_popouts.push_back(label);
    windows.desktop.change_window(std::move(label),
                                  {.title = lookup_translation("desktop.channelVideoTitle")});
}

void name_video_popout(Windows& windows, const std::string& label, std::string_view title) {
    title = trim(title);
    if (title.empty() || title == "about:blank") return;
    WindowChange change{.title = std::string(title)};
    if (std::erase(windows.video_popouts, label)) {
        change.minimum_size = {720, 460};
        change.size = {1180, 700};
    }
    windows.desktop.change_window(label, std::move(change));
}

void tell_video_window_state(Windows& windows, std::string label) {
    if (std::ranges::find(windows.video_popouts, label) == windows.video_popouts.end()) return;
    windows.runtime.spawn([&windows, label = std::move(label)]() -> Task<> {
        if (auto state = co_await windows.desktop.window_state(label))
            send_to_window(windows, "main", "app:on-channel-video-window-state-changed",
                           state_json(true, state->maximized, state->fullscreen));
        co_return Result<>();
    });
}

Task<Json> direct_video_window(Windows& windows, std::string window, std::string action) {
    std::optional<WindowState> state;
    std::string label = windows.video_popouts.empty() ? "" : windows.video_popouts.back();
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

}  // namespace kq
