#include "base/log.h"
#include "base/moment.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/media/media_state.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "platform/desktop_session.h"
#include "session/current_tab.h"

namespace kq {
namespace {

constexpr char poke_window[] = "poke-received";
constexpr std::size_t most_pokes = 50;
// Longer texts of a poke are cut off. Most servers only allow messages of 100 characters and names of 30.
constexpr std::size_t longest_message = 1000, longest_name = 100;
constexpr std::int64_t repeat_ms = 1999;
constexpr seconds pause{5};
constexpr Size size{420, 148};  // when the window appears; it grows with its content, within the screen
constexpr double margin = 12;   // from the edge of the screen
constexpr double bars = 76;     // height of the main window's title and tabs

std::string first_filled(std::string text, std::string otherwise) {
    return trim(text).empty() ? std::move(otherwise) : std::move(text);
}

struct Pokes {
    std::vector<Json> list;  // the received pokes, the newest first
    Time rest{};             // the poke window does not appear again before this time
    bool wait = false;       // a task is already waiting for the end of `rest`
};

// Deletes the list of pokes, also in the main window. Otherwise the main window would still show its notice
// about pokes, and a click on it would open an empty list.
void forget_pokes(Windows& windows) {
    windows.of<Pokes>().list.clear();
    send_to_window(windows, "main", "app:on-poke-received-updated", Json::array());
}

Task<> create_poke_window(Windows& windows, bool owned_by_main) {
    auto request = window_request(windows, poke_window);
    request.owned_by_main = owned_by_main;
    request.hidden = true;
    request.takes_focus = false;
    request.only_closable = true;
    request.at_end = [&windows] { forget_pokes(windows); };
    CO_TRY(co_await open_window(windows, std::move(request)));
    windows.desktop.change_window(poke_window, {.keep_on_close = true});
    co_return Result<>();
}

// Returns the place where the poke window appears. Usually this is the lower right corner of the screen,
// where the window covers neither a dialog of the main window nor the close button of a maximised window.
// If the main window has the focus and reaches into this corner, the user may be typing there, and the poke
// window would cover the button beside the text. Then it appears at the main window's right edge, below the
// title and the tabs.
boost::asio::awaitable<std::optional<Position>> corner(Windows& windows) {
    auto state = co_await windows.desktop.window_state(poke_window);
    // a visible poke window stays in place, because the user may have moved it
    if (state && state->visible) co_return std::nullopt;
    auto screen = co_await windows.desktop.screen_of("main");
    if (!screen) co_return std::nullopt;
    Position place{screen->work_position.x + screen->work_size.width - size.width - margin,
                   screen->work_position.y + screen->work_size.height - size.height - margin};
    auto main = co_await windows.desktop.window_state("main");
    if (!main || !main->focused) co_return place;
    const double right = main->position.x + main->outer_size.width;
    if (right > place.x && main->position.y + main->outer_size.height > place.y)
        place = {std::min(place.x, right - size.width - margin), main->position.y + bars};
    co_return place;
}

// Whether the user shares the whole desktop. Then everybody who watches it would read the pokes.
bool is_desktop_shown(const Windows& windows) {
    return std::ranges::any_of(windows.tabs.tabs, [](const std::shared_ptr<Tab>& tab) {
        auto& own = tab->of_login<MediaState>().of(Video::screen).running;
        return own && own->is_desktop;
    });
}

// Shows the poke window above all others. It takes the keyboard focus only if the user has opened it:
// otherwise the user may be typing in another window.
void show_poke_window(Windows& windows, std::optional<Position> position, bool is_asked_for) {
    windows.desktop.change_window(poke_window, {.title = lookup_translation("poke.receivedTitle"),
                                                .position = position,
                                                .visible = true,
                                                .minimized = false,
                                                .always_on_top = true,
                                                .focus = is_asked_for,
                                                .attention = !is_asked_for});
}

// Shows the poke window after a poke, but at most once every few seconds. Otherwise a person who pokes the
// user again and again could keep them from closing it.
// Some desktops show a window only if it also gets the focus. There the poke window stays hidden, and the
// main window tells the user of the poke.
Task<> tell_of_pokes(Windows& windows) {
    auto& pokes = windows.of<Pokes>();
    if (std::exchange(pokes.wait, true)) co_return Result<>();
    co_await windows.runtime.sleep_until(pokes.rest);
    auto position = co_await corner(windows);
    pokes.wait = false;
    if (pokes.list.empty()) co_return Result<>();
    pokes.rest = windows.runtime.now() + pause;
    if (!is_desktop_shown(windows)) show_poke_window(windows, position, false);
    auto state = co_await windows.desktop.window_state(poke_window);
    const bool is_seen = state && state->visible && (state->always_on_top || state->focused);
    if (!is_seen && !pokes.list.empty())
        send_to_window(windows, "main", "app:on-poke-waits", pokes.list.front());
    co_return Result<>();
}

std::string shortened(const std::string& text, std::size_t most) {
    auto kept = first_characters(text, most);
    return kept.size() < text.size() ? kept + "…" : kept;
}

Json build_poke(const Json& payload, const std::string& server_name, std::int64_t now) {
    auto name = first_filled(trimmed_text_at(payload, "invokerName"), "Unbekannt");
    auto server = first_filled(text_at(payload, "serverName"), first_filled(server_name, "Server"));
    Json poke{{"invokerId", lenient_integer_at(payload, "invokerId").value_or(0)},
              {"invokerName", shortened(name, longest_name)},
              {"message", shortened(trimmed_text_at(payload, "message"), longest_message)},
              {"serverName", shortened(server, longest_name)},
              {"timestamp", lenient_integer_at(payload, "timestamp").value_or(now)}};
    for (auto known : {"invokerUid", "connectionId", "address"})  // a page needs these to answer the poke
        if (auto text = text_at(payload, known); !trim(text).empty()) poke[known] = text;
    return poke;
}

// Returns false if the poke only repeats the newest one, less than two seconds later.
bool add_poke(std::vector<Json>& pokes, Json poke) {
    if (!pokes.empty()) {
        const Json& newest = pokes.front();
        auto time = [](const Json& each) { return __int128(each["timestamp"].get<std::int64_t>()); };
        if (poke["invokerId"] == newest["invokerId"] && poke["message"] == newest["message"] &&
            time(poke) - time(newest) <= repeat_ms)
            return false;
    }
    pokes.insert(pokes.begin(), std::move(poke));
    if (pokes.size() > most_pokes) pokes.resize(most_pokes);
    return true;
}

Task<> open_poke_window(Windows& windows, const IpcRequest& request) {
    std::string server_name;
    if (auto tab = find_current_tab(windows.tabs, request))
        server_name = first_filled(tab->session.server_name, tab->session.address);
    auto& pokes = windows.of<Pokes>().list;
    add_poke(pokes, build_poke(request.payload, server_name, unix_milliseconds()));

    if (windows.open.contains(poke_window)) {
        auto state = co_await windows.desktop.window_state(poke_window);
        if (is_desktop_shown(windows) && state && state->visible && !state->focused)
            windows.desktop.change_window(poke_window, {.visible = false});
        send_to_window(windows, poke_window, "app:on-poke-received-updated", pokes);
    } else {
        auto main = co_await windows.desktop.window_state("main");
        CO_TRY(co_await create_poke_window(windows, main && main->visible && !main->minimized));
    }
    windows.runtime.spawn(tell_of_pokes(windows));
    co_return Result<>();
}

// Preloads the window: it is created hidden, so that the first poke appears fast.
Task<> prepare_poke_window(Windows& windows) {
    if (windows.open.contains(poke_window)) co_return Result<>();
    if (auto created = co_await create_poke_window(windows, false); !created)
        log_warning("[poke] prewarm failed: " + created.error().text);
    co_return Result<>();
}

Task<> go_to_pokes(Windows& windows) {
    if (!windows.open.contains(poke_window)) CO_TRY(co_await create_poke_window(windows, false));
    show_poke_window(windows, co_await corner(windows), true);
    co_return Result<>();
}

void clear_pokes(Windows& windows) {
    forget_pokes(windows);
    if (!windows.open.contains(poke_window)) return;
    send_to_window(windows, poke_window, "app:on-poke-received-updated", Json::array());
    windows.desktop.change_window(poke_window, {.visible = false, .always_on_top = false});
}

void keep_pokes_on_top(Windows& windows) {
    if (windows.open.contains(poke_window))
        windows.desktop.change_window(poke_window, {.always_on_top = true});
}

// Draws the user's attention to a new poke. If the poke window is visible, it flashes. If it is hidden,
// because the user has closed it, the main window flashes instead.
// GNOME has no task bar. It would show a notification of its own, which replaces the one of the page and does
// not lead to the message.
Task<> ask_for_attention(Windows& windows) {
    keep_pokes_on_top(windows);
    if (is_gnome()) co_return Result<>();
    auto pokes = co_await windows.desktop.window_state(poke_window);
    windows.desktop.change_window(pokes && pokes->visible ? poke_window : "main", {.attention = true});
    co_return Result<>();
}

void follow_window(Windows& windows, const WindowEvent& event) {
    using Kind = WindowEvent::Kind;
    if (event.kind == Kind::focused && (event.window == "main" || event.window == poke_window))
        keep_pokes_on_top(windows);
    if (event.window == poke_window && event.kind == Kind::close_requested) clear_pokes(windows);
}

}  // namespace

// The window that lists received pokes. Closing it only hides it, so that the next poke shows at once.
void add_pokes(Program& program) {
    Router& router = program.router;
    Windows& windows = program.windows;
    const Json ok{{"ok", true}};
    windows.add({.label = poke_window,
                 .size = {420, 148},
                 .minimum = {320, 120},
                 .title = "poke.receivedTitle",
                 .background = "#1a1a1a",
                 .opened_by_feature = true});
    windows.follow([&windows](const WindowEvent& event) { follow_window(windows, event); });
    router.add("app:open-poke-received-window", [&windows, ok](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await open_poke_window(windows, request));
        co_return ok;
    });
    router.add("app:prewarm-poke-window", [&windows, ok](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await prepare_poke_window(windows));
        co_return ok;
    });
    router.add("app:go-to-pokes", [&windows](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await go_to_pokes(windows));
        co_return nullptr;
    });
    router.add("app:clear-poke-received-window", [&windows, ok](IpcRequest&) -> Task<Json> {
        clear_pokes(windows);
        co_return ok;
    });
    router.add("app:get-poke-received-list",
               [&windows](IpcRequest&) -> Task<Json> { co_return windows.of<Pokes>().list; });
    router.add("app:shows-attention", [&windows](IpcRequest&) -> Task<Json> {
        co_return !is_gnome() && co_await windows.desktop.shows_attention();
    });
    router.add("app:flash-frame", [&windows](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await ask_for_attention(windows));
        co_return nullptr;
    });
}

}  // namespace kq
