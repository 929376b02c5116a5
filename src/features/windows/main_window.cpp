/*
 * Opens, focuses, hides and resizes the main window through the desktop, under the label "main".
 * The entry in `windows.open` decides whether `focus_main_window` raises the window or opens it
 * first. `show_main_if_hidden` reads the real state from the desktop and then takes the same path.
 */
#include "features/windows/main_window.h"

#include "base/build_info.h"
#include "base/log.h"
#include "features/windows/video_popouts.h"

namespace kq {
namespace {

constexpr Size main_minimum{720, 540};

}  // namespace

Task<> open_main_window(Windows& windows) {
    // The label is entered before the wait, so a second call meanwhile returns at once and opens
    // no second window. If opening fails, the label is removed again and a later call can retry.
    if (!windows.open.insert("main").second) co_return Result<>();
    auto opened = co_await windows.desktop.open_window({.label = "main",
                                                        .world = main_page(windows.pages()),
                                                        .page = "index.html",
                                                        .title = std::string(product_name),
                                                        .size = {1280, 720},
                                                        .minimum_size = main_minimum,
                                                        .background = scheme_background(windows),
                                                        .visible = false,
                                                        .popouts = video_popout_options(windows)});
    if (opened)
        windows.desktop.change_window("main", {.keep_on_close = true});
    else
        windows.open.erase("main");
    co_return opened;
}

Task<> focus_main_window(Windows& windows) {
    if (windows.open.contains("main")) {
        emit_event(windows.events, "app:on-main-window-wanted", nullptr);
        bring_to_front(windows, "main");
    } else if (auto opened = co_await open_main_window(windows); !opened) {
        // A failure is only logged, so callers get a success even if no window opened.
        log_warning("[main] " + opened.error().text);
    }
    co_return Result<>();
}

void show_main_unasked(Windows& windows, bool calls) {
    windows.desktop.change_window("main", {.visible = true, .quietly = true, .attention = calls});
}

void hide_main_window(Windows& windows) {
    // Without a tray icon the window is minimized, because a hidden one would leave no icon to
    // bring it back.
    if (windows.has_tray_icon)
        windows.desktop.change_window("main", {.visible = false});
    else
        windows.desktop.change_window("main", {.minimized = true});
}

Task<> fit_main_window(Windows& windows) {
    auto state = co_await windows.desktop.window_state("main");
    if (!state) co_return Result<>();
    WindowChange change{.minimum_size = main_minimum};
    // A maximized or fullscreen window only gets the new minimum. Otherwise 600x400 becomes
    // 1280x540, and 1000x400 becomes 1000x540.
    if (!state->maximized && !state->fullscreen) {
        if (state->size.width < main_minimum.width)
            change.size = {1280, std::max(state->size.height, main_minimum.height)};
        else if (state->size.height < main_minimum.height)
            change.size = {state->size.width, main_minimum.height};
    }
    windows.desktop.change_window("main", std::move(change));
    co_return Result<>();
}

void show_main_if_hidden(Windows& windows) {
    windows.runtime.spawn([&windows]() -> Task<> {
        auto main = co_await windows.desktop.window_state("main");
        // A window that is already visible is left alone, so it does not take the focus.
        if (main && !main->visible) CO_TRY(co_await focus_main_window(windows));
        co_return Result<>();
    });
}

}  // namespace kq
