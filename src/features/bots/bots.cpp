#include "features/bots/bots.h"

#include "base/translations.h"
#include "features/bots/bot_cache.h"
#include "features/bots/requests.h"
#include "session/event_log.h"

namespace kq {

Result<std::int64_t> playlist_id_of_payload(const Json& payload) {
    auto id = lenient_integer_at(payload, "playlistId");
    if (!id || *id < 1) return fail("Ungültige Playlist");
    return *id;
}

void log_bot_line(Tab& tab, const std::string& key, const std::string& name) {
    log_event(tab, lookup_translation(key, {{"name", quoted_in_log(name)}}), "info");
}

void add_bots(Router& router, TabRegistry& tabs) {
    follow_bots(tabs);
    for (auto* requests :
         {&player_requests, &settings_requests, &playlist_requests, &playlist_permission_requests})
        for (auto [channel, handler] : *requests)
            router.add(channel, [&tabs, handler](IpcRequest& request) { return handler(tabs, request); });
}

}  // namespace kq
