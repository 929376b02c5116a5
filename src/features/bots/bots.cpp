#include "base/translations.h"
#include "features/bots/bot_cache.h"
#include "features/bots/requests.h"
#include "features/features.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "ipc/router.h"
#include "session/event_log.h"
#include "session/registry.h"

namespace kq {

Result<std::int64_t> playlist_id_of_payload(const Json& payload) {
    auto id = lenient_integer_at(payload, "playlistId");
    if (!id || *id < 1) return fail("Ungültige Playlist");
    return *id;
}

void log_bot_line(Tab& tab, const std::string& key, const std::string& name) {
    log_event(tab, lookup_translation(key, {{"name", quoted_in_log(name)}}), "info");
}

// Music bots: clients of the server that play the songs of a playlist to everybody in their channel. Pages
// name a bot by its client id, "u-17" or "17".
void add_bots(Program& program) {
    TabRegistry& tabs = program.tabs;
    program.windows.add({"dialog-bot-manage", {860, 640}, {620, 460}, "window.botManage"});
    program.windows.add({"dialog-bot-add-song", {540, 260}, {420, 220}, "window.botAddSong"});
    follow_bots(tabs);
    for (auto* requests :
         {&player_requests, &settings_requests, &playlist_requests, &playlist_permission_requests})
        for (auto [channel, handler] : *requests)
            program.router.add(channel,
                               [&tabs, handler](IpcRequest& request) { return handler(tabs, request); });
}

}  // namespace kq
