#include "base/files.h"
#include "base/log.h"
#include "connection/server_address.h"
#include "features/profiles/bookmarks.h"
#include "features/profiles/identities.h"
#include "features/program.h"
#include "features/server/server_requests.h"
#include "features/windows/view_preferences.h"
#include "features/windows/windows.h"
#include "session/registry.h"
#include "session/session.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

// For each favourite: whether the identity that the user has chosen still exists. Without it the program
// would connect with the active identity, and the server would take the user for somebody else.
std::vector<bool> which_have_identity(const fs::path& data_dir, const Json& favourites) {
    std::vector<bool> all;
    for (const Json& favourite : favourites) {
        auto id = text_at(favourite, "identityId");
        all.push_back(id.empty() || has_identity(data_dir, id));
    }
    return all;
}

// Whether a tab is already connected to the favourite. After a crash, favourites connect only when the user
// allows it. Until then, the user may have connected to a favourite by hand.
bool is_there(const TabRegistry& registry, const Json& favourite, const std::string& active_identity) {
    auto identity = text_at(favourite, "identityId");
    if (identity.empty()) identity = active_identity;
    return std::ranges::any_of(registry.tabs, [&](const std::shared_ptr<Tab>& tab) {
        return tab->session.is_live() && tab->of<UsedIdentity>().id == identity &&
               is_same_server(tab->session.address, text_at(favourite, "address"));
    });
}

Task<> connect_favourite(Windows& windows, Json favourite, bool has_identity) {
    Json request = favourite;
    request["newTab"] = true;
    request["keepsTrying"] = true;  // the network may start later than the program
    Result<Json> outcome = fail("failure.identityMissing", failure::identity_gone);
    if (has_identity)
        outcome = co_await windows.router.dispatch("connection:connect", std::move(request), "main");
    Json failure;
    if (!outcome) failure = {{"kind", outcome.error().kind}, {"words", words_json(outcome.error())}};
    send_to_window(windows, "main", "connection:on-favorite-tried",
                   {{"favorite", std::move(favourite)}, {"failure", std::move(failure)}});
    co_return Result<>();
}

// Applies the user's volume and mute for each person before the pages do, so that nobody is heard whom the
// user has muted.
Task<> restore_local_audio(Windows& windows, const Json& view) {
    const Json* people = member(view, "people");
    if (!people || !people->is_object()) co_return Result<>();
    for (auto& [id, audio] : people->items()) {
        if (!audio.is_object()) continue;
        Json wanted = audio;
        wanted["uniqueId"] = id;
        CO_TRY(co_await windows.router.dispatch("voice:set-client-local-audio", std::move(wanted), "main"));
    }
    co_return Result<>();
}

// This file exists while favourites connect. If it still exists at the next start, a favourite may have
// crashed the program. Then the program connects to no favourite until the user allows it. Otherwise it would
// crash at each start, before it shows a window.
fs::path connecting_mark(const Windows& windows) {
    return windows.data_dir / "connecting-favorites";
}

// The file `mark` exists while favourites connect. If it is left over from the last start, the program may
// have crashed then: this deletes the file and returns true. Otherwise this creates the file and returns
// false.
bool toggle_mark(const fs::path& mark) {
    std::error_code ignored;
    if (fs::remove(mark, ignored)) return true;
    (void)write_marker_file(mark);
    return false;
}

boost::asio::awaitable<void> remove_mark(Windows& windows) {
    co_await windows.runtime.on_pool([mark = connecting_mark(windows)] {
        std::error_code ignored;
        fs::remove(mark, ignored);
    });
}

}  // namespace

Task<> connect_favourites(Windows& windows) {
    Json view = read_view_preferences(windows.tabs.settings);
    Json favourites =
        CO_TRY(co_await windows.runtime.on_pool([dir = windows.data_dir] { return list_bookmarks(dir); }));
    if (auto restored = co_await restore_local_audio(windows, view); !restored)
        log_warning("[server] " + restored.error().text);
    auto active = co_await windows.runtime.on_pool([dir = windows.data_dir] { return active_identity(dir); });
    std::erase_if(favourites.get_ref<Json::array_t&>(), [&](const Json& favourite) {
        return !flag_at(favourite, "autoConnect") ||
               is_there(windows.tabs, favourite, active ? text_at(*active, "id") : "");
    });
    if (favourites.empty()) co_return Result<>();
    if (*co_await windows.runtime.on_pool([mark = connecting_mark(windows)] { return toggle_mark(mark); })) {
        log_warning("[server] the program ended soon after connecting; the favourites wait");
        send_to_window(windows, "main", "connection:on-favorites-held", nullptr);
        co_return Result<>();
    }
    // All favourites connect at the same time. Their tabs open in the order of this list, and the last tab
    // gets the microphone. So the server on which the user has spoken last is moved to the end of the list.
    auto& all = favourites.get_ref<Json::array_t&>();
    auto spoken_to = std::ranges::find_if(all, [&](const Json& favourite) {
        return is_same_server(text_at(favourite, "address"), server_last_talked_on(windows.tabs.settings));
    });
    if (spoken_to != all.end()) std::rotate(spoken_to, spoken_to + 1, all.end());
    auto known = CO_TRY(co_await windows.runtime.on_pool(
        [dir = windows.data_dir, favourites] { return which_have_identity(dir, favourites); }));
    for (std::size_t i = 0; i < favourites.size(); ++i) {
        Json& favourite = favourites[i];
        if (text_at(favourite, "nickname").empty()) favourite["nickname"] = text_at(view, "nickname");
        // Usually the identity of a new connection becomes the active identity. This must not happen for
        // favourites that connect at the start, not even if the connection fails and a page repeats the
        // request later.
        favourite["keepsActiveIdentity"] = true;
        windows.runtime.spawn(connect_favourite(windows, std::move(favourite), known[i]));
    }
    co_await windows.runtime.sleep_for(seconds(60));
    co_await remove_mark(windows);
    co_return Result<>();
}

void add_favourites(Program& program) {
    Windows& windows = program.windows;
    program.runtime.spawn(connect_favourites(windows));
    program.router.add("connection:connect-favorites", [&windows](IpcRequest&) -> Task<Json> {
        windows.runtime.spawn(connect_favourites(windows));
        co_return nullptr;
    });
    program.last_tasks.push_back([&windows]() -> Task<> {
        co_await remove_mark(windows);
        co_return Result<>();
    });
}

}  // namespace kq
