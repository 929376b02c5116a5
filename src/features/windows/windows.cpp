/*
 * Opens, changes and forgets windows on the desktop, with the `Windows` object as the state that
 * all functions share. A request from `window_request` goes to `open_window`, which reserves the
 * label in `open` before it has the desktop create anything, so that a second request finds the
 * label taken. Events of the desktop come back through `handle_window_event`, which clears the
 * data of a closed window before the followers hear of it. Titles and colours are stored as well,
 * so that a new language or colour scheme also reaches windows that are already open.
 */
#include "features/windows/windows.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "base/translations.h"
#include "features/windows/links.h"
#include "session/registry.h"

namespace kq {
namespace {

constexpr double largest_side = 16384;  // pages may request any size, but window systems have a limit

// A title that is a name must also remove the key of an earlier title. Otherwise `retitle_windows`
// would later replace the name with a translation.
void remember_title(Windows& windows, const WindowRequest& request) {
    if (request.title.empty())
        windows.title_keys[request.kind.label] = request.title_key;
    else
        windows.title_keys.erase(request.kind.label);
}

void forget_window(Windows& windows, const std::string& label) {
    windows.open.erase(label);
    windows.connections.erase(label);
    windows.title_keys.erase(label);
    // The entry leaves the map before its scopes end. Code that runs when they end and asks for
    // the scopes of this label gets `ended`, because `open` has already lost the label.
    if (auto scopes = windows.scopes_of_open.extract(label)) {
        scopes.mapped().page.end();
        scopes.mapped().window.end();
    }
}

}  // namespace

PageWorld Windows::pages() const {
    return own_pages(data_dir, door, [&runtime = runtime, &desktop = desktop](auto&&, auto&& address) {
        open_outside(runtime, desktop, address);
    });
}

boost::asio::awaitable<void> Windows::wait_for_protected_questions() {
    // The callback shares ownership of the signal, so the signal exists as long as the callback
    // does.
    auto changed = std::make_shared<Signal>(runtime);
    Scope waiting;
    // A new question also triggers the signal, not just a removed one, so the loop checks the
    // condition again after each wait.
    questions_changed.follow(waiting, [changed] { changed->notify(); });
    while (has_protected_question()) co_await changed->wait();
    waiting.end();
}

void handle_window_event(Windows& windows, const WindowEvent& event) {
    if (event.kind == WindowEvent::Kind::destroyed) forget_window(windows, event.window);
    bool has_lost_page =
        event.kind == WindowEvent::Kind::page_died || event.kind == WindowEvent::Kind::page_begun;
    // A fresh scope takes the place of the old one before that one ends, so the next page starts
    // with a live scope. The check of `open` matters: for an unknown label, `scopes` returns the
    // shared `ended`, and the exchange would put a live scope there.
    if (has_lost_page && windows.open.contains(event.window))
        std::exchange(windows.scopes(event.window).page, Scope()).end();
    for (const auto& hook : windows.followers) hook(event);
}

// On a screen that is 1920 wide and starts at x = 0, a window of width 800 gets x = (1920 - 800) /
// 2 = 560. A window larger than the screen starts at the screen's left or upper edge, so its title
// bar stays reachable.
Position centred(const Screen& screen, Size size) {
    return {std::round(screen.position.x + std::max(0.0, (screen.size.width - size.width) / 2)),
            std::round(screen.position.y + std::max(0.0, (screen.size.height - size.height) / 2))};
}

WindowRequest window_request(const Windows& windows, std::string_view label, std::string route) {
    // The label must belong to a kind that has been added, because the pointer is used unchecked.
    // The request refers to the stored kind and does not copy it.
    const WindowKind& kind = *windows.find_kind(label);
    return {.kind = kind,
            .route = route.empty() ? std::string(label) : std::move(route),
            .title_key = kind.title};
}

boost::asio::awaitable<std::optional<WindowState>> find_or_reserve(Windows& windows, std::string label) {
    // A successful insert is the reservation itself. Nothing can suspend between the test and the
    // insertion.
    while (!windows.open.insert(label).second) {
        if (auto state = co_await windows.desktop.window_state(label)) co_return state;
        // There is no window with this label, although the label is reserved. Either the window could not be
        // opened, or it has just closed. So free the label and try again.
        windows.open.erase(label);
    }
    co_return std::nullopt;
}

Task<> open_window(Windows& windows, WindowRequest request) {
    const std::string& label = request.kind.label;
    auto title = request.title.empty() ? lookup_translation(request.title_key) : request.title;
    // Ask for the screen before reserving the label. A wait between the reservation and the
    // opening would let another caller find a label without a window, and free it.
    auto screen = co_await windows.desktop.screen_of("main");
    auto state = co_await find_or_reserve(windows, label);

    // Store the tab of the new window only now. While `find_or_reserve` was running, an old window with the
    // same label may have closed, and that deletes the label's entry in `connections`.
    if (request.connection) {
        if (request.connection->empty())
            windows.connections.erase(label);
        else
            windows.connections[label] = *request.connection;
    }
    remember_title(windows, request);
    if (state) {
        WindowChange change{.title = title, .size = request.size_if_open};
        // A route that is already shown is left out of the change, so a repeated request only
        // updates the title and perhaps the size, and brings the window to the front.
        if (state->route != request.route) change.route = request.route;
        windows.desktop.change_window(label, std::move(change));
        if (!request.hidden) bring_to_front(windows, label);
        co_return Result<>();
    }

    WindowOptions options{.label = label,
                          .world = windows.pages(),
                          .page = "index.html#" + request.route,
                          .title = title,
                          .size = request.kind.size,
                          .minimum_size = request.kind.minimum,
                          .background = scheme_background(windows, request.kind.background),
                          .visible = !request.hidden,
                          .takes_focus = request.takes_focus,
                          .maximizable = !request.only_closable,
                          .minimizable = !request.only_closable};
    if (screen) options.position = centred(*screen, request.kind.size);
    if (request.owned_by_main && windows.open.contains("main")) options.owner = "main";
    // Copied because `options` is moved into the call, and the change below needs the colour
    // again.
    auto background = options.background;
    auto opened = co_await windows.desktop.open_window(std::move(options));
    // A failed opening must give up the label and the data stored above. `at_end` is registered
    // only after success, so it is not called for a window that never existed.
    if (!opened) {
        forget_window(windows, label);
        co_return opened;
    }
    if (request.at_end) windows.scopes(label).window.at_end(std::move(request.at_end));
    if (windows.theme_menus)
        windows.desktop.change_window(label, {.background = background, .menus = windows.theme_menus});
    co_return opened;
}

void bring_to_front(Windows& windows, std::string label) {
    windows.desktop.change_window(std::move(label), {.visible = true, .minimized = false, .focus = true});
}

void send_to_window(Windows& windows, std::string label, std::string channel, Json argument) {
    windows.events.emit({std::move(channel), Json::array({std::move(argument)}), std::move(label)});
}

std::string bound_connection(const Windows& windows, const std::string& label) {
    auto bound = windows.connections.find(label);
    return bound == windows.connections.end() ? "" : bound->second;
}

// The id is trimmed first, so one that consists of spaces counts as missing and the window's own
// tab is used.
std::string connection_of_request(const Windows& windows, const IpcRequest& request) {
    auto named = trimmed_text_at(request.payload, "connectionId");
    return named.empty() ? bound_connection(windows, request.window) : named;
}

std::string connection_for_window(const Windows& windows, const IpcRequest& request) {
    auto connection = connection_of_request(windows, request);
    return connection.empty() ? windows.tabs.active.value_or("") : connection;
}

// Only windows with a stored key get a new title. The followers of `language` are told after these
// changes have been requested.
void retitle_windows(Windows& windows) {
    for (const auto& [label, key] : windows.title_keys)
        windows.desktop.change_window(label, {.title = lookup_translation(key)});
    windows.language.tell();
}

// A theme's colour wins over the light scheme, and the light scheme wins over `usual`.
std::string scheme_background(const Windows& windows, std::string_view usual) {
    if (!windows.theme_background.empty()) return windows.theme_background;
    return windows.light_scheme ? "#e6eaef" : std::string(usual);
}

void set_color_scheme(Windows& windows, const Json& wanted) {
    const Json* colors = member(wanted, "colors");
    windows.light_scheme = text_at(wanted, "scheme") == "light";
    windows.theme_background = colors ? text_at(*colors, "background") : "";
    // Cleared first, so that a request without "colors" also removes the menu colours of the
    // previous theme.
    windows.theme_menus.reset();
    if (colors)
        windows.theme_menus = MenuColors{.background = text_at(*colors, "menu"),
                                         .text = text_at(*colors, "text"),
                                         .muted = text_at(*colors, "muted"),
                                         .highlight = text_at(*colors, "highlight"),
                                         .on_highlight = text_at(*colors, "onHighlight")};
    for (const std::string& label : windows.open)
        if (windows.has_own_page(label))
            windows.desktop.change_window(
                label, {.background = scheme_background(windows), .menus = windows.theme_menus});
}

Task<Json> resize_window(Windows& windows, std::string label, Json payload) {
    auto state = co_await windows.desktop.window_state(label);
    if (!state) co_return Json{{"ok", false}};
    const WindowKind* kind = windows.find_kind(label);
    // A missing or non-finite number keeps the current side, even if it is outside the limits.
    // Others are rounded and then limited: with a minimum of 300, 250.4 becomes 300, and 20000
    // becomes 16384.
    auto side = [&](std::string_view key, double current, double minimum) {
        auto wanted = number_at(payload, key);
        if (!wanted || !std::isfinite(*wanted)) return current;
        return std::clamp(std::round(*wanted), minimum, largest_side);
    };
    Size size{side("width", state->size.width, std::max(kind ? kind->minimum.width : 0, 120.0)),
              side("height", state->size.height, std::max(kind ? kind->minimum.height : 0, 100.0))};
    // If the page sends "keepsTop", the window's upper edge stays in place while the size changes. Otherwise
    // the window's centre stays in place.
    Position position{state->position.x - (size.width - state->size.width) / 2, state->position.y};
    // Half of the growth goes to each side. If the width grows from 400 to 600 at x = 500, x
    // becomes 400; if the height grows from 300 to 400 at y = 200, y becomes 150, or stays 200
    // with "keepsTop".
    if (!flag_at(payload, "keepsTop")) position.y -= (size.height - state->size.height) / 2;
    windows.desktop.change_window(label, {.size = size, .position = position});
    co_return Json{{"ok", true}};
}

}  // namespace kq
