#include "features/windows/poke_window.h"

#include "base/log.h"
#include "base/moment.h"
#include "base/payload.h"
#include "base/text.h"
#include "session/current_tab.h"

namespace kq {
namespace {

constexpr char poke_window[] = "poke-received";
constexpr std::size_t most_pokes = 50;
constexpr std::int64_t repeat_ms = 1999;

std::string first_filled(std::string text, std::string otherwise) {
    return trim(text).empty() ? std::move(otherwise) : std::move(text);
}

Task<> create_poke_window(Windows& windows, bool owned_by_main, bool hidden) {
    auto request = window_request(poke_window);
    request.owned_by_main = owned_by_main;
    request.hidden = hidden;
    request.only_closable = true;
    CO_TRY(co_await open_window(windows, std::move(request)));
    windows.desktop.change_window(poke_window, {.keep_on_close = true});
    co_return Result<>();
}

}  // namespace

Json build_poke(const Json& payload, const std::string& server_name, std::int64_t now) {
    Json poke{
        {"invokerId", lenient_integer_at(payload, "invokerId").value_or(0)},
        {"invokerName", first_filled(trimmed_text_at(payload, "invokerName"), "Unbekannt")},
        {"message", trimmed_text_at(payload, "message")},
        {"serverName", first_filled(text_at(payload, "serverName"), first_filled(server_name, "Server"))},
        {"timestamp", lenient_integer_at(payload, "timestamp").value_or(now)}};
    if (auto uid = text_at(payload, "invokerUid"); !trim(uid).empty()) poke["invokerUid"] = uid;
    return poke;
}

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
    add_poke(windows.pokes, build_poke(request.payload, server_name, unix_milliseconds()));

    if (windows.open.contains(poke_window)) {
        send_to_window(windows, poke_window, "app:on-poke-received-updated", windows.pokes);
    } else {
        auto main = co_await windows.desktop.window_state("main");
        CO_TRY(co_await create_poke_window(windows, main && main->visible && !main->minimized, false));
    }
    windows.desktop.change_window(poke_window, {.title = window_request(poke_window).title,
                                                .visible = true,
                                                .minimized = false,
                                                .always_on_top = true,
                                                .focus = true,
                                                .attention = true});
    co_return Result<>();
}

Task<> prepare_poke_window(Windows& windows) {
    if (windows.open.contains(poke_window)) co_return Result<>();
    if (auto created = co_await create_poke_window(windows, false, true); !created)
        log_warning("[poke] prewarm failed: " + created.error().text);
    co_return Result<>();
}

void clear_pokes(Windows& windows) {
    windows.pokes.clear();
    if (!windows.open.contains(poke_window)) return;
    send_to_window(windows, poke_window, "app:on-poke-received-updated", Json::array());
    windows.desktop.change_window(poke_window, {.visible = false, .always_on_top = false});
}

void keep_pokes_on_top(Windows& windows) {
    if (windows.open.contains(poke_window))
        windows.desktop.change_window(poke_window, {.always_on_top = true});
}

}  // namespace kq
