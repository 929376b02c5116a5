#include "base/log.h"
#include "features/profiles/bookmarks.h"
#include "features/profiles/identities.h"
#include "features/program.h"
#include "features/server/server_requests.h"
#include "features/windows/view_preferences.h"
#include "features/windows/windows.h"
#include "session/registry.h"

namespace kq {
namespace {

Task<> connect_favourite(Windows& windows, Json favourite) {
    Json request = favourite;
    request["newTab"] = true;
    request["keepsTrying"] = true;  // the network may come later than the program
    // The server would know him by the active one instead.
    bool is_known = CO_TRY(
        co_await windows.runtime.on_pool([dir = windows.data_dir, id = text_at(favourite, "identityId")] {
            return id.empty() || has_identity(dir, id);
        }));
    Result<Json> outcome = fail("failure.identityMissing", failure::identity_gone);
    if (is_known)
        outcome = co_await windows.router.dispatch("connection:connect", std::move(request), "main");
    Json failure;
    if (!outcome) failure = {{"kind", outcome.error().kind}, {"words", words_json(outcome.error())}};
    send_to_window(windows, "main", "connection:on-favorite-tried",
                   {{"favorite", std::move(favourite)}, {"failure", std::move(failure)}});
    co_return Result<>();
}

// Whom the user has silenced is not to be heard until the pages say so, either.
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

}  // namespace

Task<> connect_favourites(Windows& windows) {
    Json view = read_view_preferences(windows.tabs.settings);
    Json favourites =
        CO_TRY(co_await windows.runtime.on_pool([dir = windows.data_dir] { return list_bookmarks(dir); }));
    if (auto restored = co_await restore_local_audio(windows, view); !restored)
        log_warning("[server] " + restored.error().text);
    for (Json& favourite : favourites) {
        if (!flag_at(favourite, "autoConnect")) continue;
        if (text_at(favourite, "nickname").empty()) favourite["nickname"] = text_at(view, "nickname");
        windows.runtime.spawn(connect_favourite(windows, std::move(favourite)));
    }
    co_return Result<>();
}

}  // namespace kq
