#pragma once

#include "features/bots/bot_cache.h"
#include "runtime/task.h"

namespace kq {

enum class BotStateMode {
    cached,     // what is known already
    subscribe,  // the server tells all of it, and every change from now on
    refresh,    // the server tells how it stands with the player
};

// The state as pages see it; null when there is no such bot. What the server does not tell is as it was.
Task<Json> load_bot_state(std::shared_ptr<Tab> tab, std::string reference, BotStateMode mode,
                          std::string known_version = "");

struct BotRef {
    std::string name;
    std::int64_t client_id = 0;
    std::int64_t database_id = 0;
    std::int64_t playlist_id = 0;  // 0 = none
    std::int64_t replay_index = 0;
};
BotRef bot_ref_from_json(const Json& state);
Task<BotRef> find_bot(std::shared_ptr<Tab> tab, std::string reference, BotStateMode mode);
Task<BotRef> find_bot_with_playlist(std::shared_ptr<Tab> tab, std::string reference, BotStateMode mode);

// Has the server tell all songs of a playlist anew; the old ones are shown until they are there.
boost::asio::awaitable<void> reload_playlist_songs(std::shared_ptr<Tab> tab, std::int64_t playlist_id);

}  // namespace kq
