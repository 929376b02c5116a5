#include "features/windows/windows.h"

#include <algorithm>
#include <cmath>

#include "base/build_info.h"
#include "base/log.h"
#include "base/payload.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/windows/channel_description.h"
#include "features/windows/channel_tree_window.h"
#include "features/windows/links.h"
#include "features/windows/poke_window.h"
#include "features/windows/video_popouts.h"

namespace kq {
namespace {

constexpr Size main_minimum{900, 540};
constexpr double largest_side = 16384;  // pages may ask for any size, window systems cannot give it

std::string main_background(bool light) {
    return light ? "#e6eaef" : "#1f2329";
}

// The main window's share of a window that is gone: when it hides, nothing of the program would be left to
// see.
void show_main_if_hidden(Windows& windows) {
    windows.runtime.spawn([&windows]() -> Task<> {
        auto main = co_await windows.desktop.window_state("main");
        if (main && !main->visible) CO_TRY(co_await focus_main_window(windows));
        co_return Result<>();
    });
}

void follow_destroyed(Windows& windows, const std::string& label) {
    windows.open.erase(label);
    windows.connections.erase(label);
    if (label == "poke-received") {
        windows.pokes.clear();
    } else if (label == "profile-create") {
        bring_to_front(windows, "profiles");
    } else if (label == "channel-description") {
        forget_description(windows);
    } else if (label == "channel-tree") {
        if (std::exchange(windows.docks_channel_tree, false)) {
            set_channel_tree_popped_out(windows, false);
            show_main_if_hidden(windows);
        }
    } else if (std::erase(windows.video_popouts, label)) {
        show_main_if_hidden(windows);
    }
}

}  // namespace

Position centred(const Screen& screen, Size size) {
    return {std::round(screen.position.x + std::max(0.0, (screen.size.width - size.width) / 2)),
            std::round(screen.position.y + std::max(0.0, (screen.size.height - size.height) / 2))};
}

WindowRequest window_request(std::string_view label, std::string route) {
    const WindowKind& kind = *find_window_kind(label);
    return {.kind = kind,
            .route = route.empty() ? std::string(label) : std::move(route),
            .title = lookup_translation(kind.title_key)};
}

boost::asio::awaitable<std::optional<WindowState>> find_or_reserve(Windows& windows, std::string label) {
    while (!windows.open.insert(label).second) {
        if (auto state = co_await windows.desktop.window_state(label)) co_return state;
        windows.open.erase(label);  // it could not be opened, or was closed this very moment
    }
    co_return std::nullopt;
}

Task<> open_window(Windows& windows, WindowRequest request) {
    const std::string label(request.kind.label);
    auto screen = co_await windows.desktop.screen_of("main");
    auto state = co_await find_or_reserve(windows, label);

    // Only now: a window of this kind that has just closed takes its binding with it.
    if (request.connection) {
        if (request.connection->empty())
            windows.connections.erase(label);
        else
            windows.connections[label] = *request.connection;
    }
    if (state) {
        WindowChange change{.size = request.size_if_open};
        if (state->route != request.route) change.route = request.route;
        if (request.retitle_if_open) change.title = request.title;
        windows.desktop.change_window(label, std::move(change));
        bring_to_front(windows, label);
        co_return Result<>();
    }

    WindowOptions options{.label = label,
                          .page = "index.html#" + request.route,
                          .title = request.title,
                          .size = request.kind.size,
                          .minimum_size = request.kind.minimum,
                          .background = std::string(request.kind.background),
                          .visible = !request.hidden,
                          .maximizable = !request.only_closable,
                          .minimizable = !request.only_closable};
    if (screen) options.position = centred(*screen, request.kind.size);
    if (request.owned_by_main && windows.open.contains("main")) options.owner = "main";
    auto opened = co_await windows.desktop.open_window(std::move(options));
    if (!opened) {
        windows.open.erase(label);
        if (request.connection) windows.connections.erase(label);
    }
    co_return opened;
}

Task<> open_main_window(Windows& windows) {
    if (!windows.open.insert("main").second) co_return Result<>();
    auto opened = co_await windows.desktop.open_window({.label = "main",
                                                        .page = "index.html",
                                                        .title = std::string(product_name),
                                                        .size = {1280, 720},
                                                        .minimum_size = main_minimum,
                                                        .background = main_background(windows.light_scheme),
                                                        .visible = false,
                                                        .popouts = video_popout_options()});
    if (opened)
        windows.desktop.change_window("main", {.keep_on_close = true});
    else
        windows.open.erase("main");
    co_return opened;
}

Task<> focus_main_window(Windows& windows) {
    if (windows.open.contains("main"))
        bring_to_front(windows, "main");
    else if (auto opened = co_await open_main_window(windows); !opened)
        log_warning("[main] " + opened.error().text);
    keep_pokes_on_top(windows);
    co_return Result<>();
}

void bring_to_front(Windows& windows, std::string label) {
    windows.desktop.change_window(std::move(label), {.visible = true, .minimized = false, .focus = true});
}

void hide_main_window(Windows& windows) {
    if (windows.has_tray_icon)
        windows.desktop.change_window("main", {.visible = false});
    else
        windows.desktop.change_window("main", {.minimized = true});
}

void send_to_window(Windows& windows, std::string label, std::string channel, Json argument) {
    windows.events.emit({std::move(channel), Json::array({std::move(argument)}), std::move(label)});
}

std::string bound_connection(const Windows& windows, const std::string& label) {
    auto bound = windows.connections.find(label);
    return bound == windows.connections.end() ? "" : bound->second;
}

std::string connection_of_request(const Windows& windows, const IpcRequest& request) {
    auto named = trimmed_text_at(request.payload, "connectionId");
    return named.empty() ? bound_connection(windows, request.window) : named;
}

std::string connection_for_window(const Windows& windows, const IpcRequest& request) {
    auto connection = connection_of_request(windows, request);
    return connection.empty() ? windows.tabs.active.value_or("") : connection;
}

void retitle_windows(Windows& windows) {
    for (const std::string& label : windows.open) {
        if (label == "url-preview" || label == "channel-edit" || label == "channel-files") continue;
        if (label == "icon-viewer") {
            windows.runtime.spawn([&windows]() -> Task<> {
                auto state = co_await windows.desktop.window_state("icon-viewer");
                bool selects = state && state->route.contains("select=1");
                windows.desktop.change_window(
                    "icon-viewer",
                    {.title = lookup_translation(selects ? "iconViewer.selectTitle" : "iconViewer.title")});
                co_return Result<>();
            });
        } else if (const WindowKind* kind = find_window_kind(label)) {
            windows.desktop.change_window(label, {.title = lookup_translation(kind->title_key)});
        }
    }
    for (const std::string& label : windows.video_popouts)
        windows.desktop.change_window(label, {.title = lookup_translation("desktop.channelVideoTitle")});
}

Task<> set_color_scheme(Windows& windows, bool light) {
    windows.light_scheme = light;
    for (std::string& label : co_await windows.desktop.window_labels())
        windows.desktop.change_window(std::move(label), {.background = main_background(light)});
    co_return Result<>();
}

Task<Json> resize_window(Windows& windows, std::string label, Json payload) {
    auto state = co_await windows.desktop.window_state(label);
    if (!state) co_return Json{{"ok", false}};
    const WindowKind* kind = find_window_kind(label);
    auto side = [&](std::string_view key, double current, double minimum) {
        auto wanted = number_at(payload, key);
        if (!wanted || !std::isfinite(*wanted)) return current;
        return std::clamp(std::round(*wanted), minimum, largest_side);
    };
    Size size{side("width", state->size.width, std::max(kind ? kind->minimum.width : 0, 120.0)),
              side("height", state->size.height, std::max(kind ? kind->minimum.height : 0, 100.0))};
    // The centre stays where it is.
    Position position{state->position.x - (size.width - state->size.width) / 2,
                      state->position.y - (size.height - state->size.height) / 2};
    windows.desktop.change_window(label, {.size = size, .position = position});
    if (label == "poke-received") keep_pokes_on_top(windows);
    co_return Json{{"ok", true}};
}

Task<> fit_main_window(Windows& windows) {
    auto state = co_await windows.desktop.window_state("main");
    if (!state) co_return Result<>();
    WindowChange change{.minimum_size = main_minimum};
    if (!state->maximized && !state->fullscreen) {
        if (state->size.width < main_minimum.width)
            change.size = {1280, std::max(state->size.height, main_minimum.height)};
        else if (state->size.height < main_minimum.height)
            change.size = {state->size.width, main_minimum.height};
    }
    windows.desktop.change_window("main", std::move(change));
    co_return Result<>();
}

void follow_window_event(Windows& windows, const WindowEvent& event) {
    using Kind = WindowEvent::Kind;
    const std::string& label = event.window;
    bool is_popout = is_video_popout(label);
    switch (event.kind) {
        case Kind::resized:
            if (is_popout) tell_video_window_state(windows, label);
            break;
        case Kind::focused:
            if (label == "poke-received" || label == "main") keep_pokes_on_top(windows);
            break;
        case Kind::close_requested:
            if (label == "poke-received") clear_pokes(windows);
            if (label == "channel-tree") close_channel_tree_window(windows);
            break;
        case Kind::destroyed:
            follow_destroyed(windows, label);
            break;
        case Kind::title_changed:
            if (is_popout)
                name_video_popout(windows, label, event.text);
            else if (label == "url-preview")
                windows.desktop.change_window(
                    label, {.title = trim(event.text).empty() ? "Browser" : std::string(trim(event.text))});
            break;
        case Kind::popout_opened:
            add_video_popout(windows, label);
            break;
        case Kind::outside_link:
            if (label == "url-preview")
                follow_browser_link(windows, event.text);
            else if (!is_popout)
                follow_link(windows, event.text);
            break;
        case Kind::moved:
        case Kind::lost_focus:
        case Kind::page_loaded:
        case Kind::page_died:
            break;
    }
}

}  // namespace kq
