#pragma once

#include "features/bots/bot_cache.h"
#include "runtime/task.h"

namespace kq {

enum class BotStateMode {
    cached,     // returns what is known already
    subscribe,  // asks the server for everything, and for news about later changes
    refresh,    // asks the server for the player's present state
};

// A bot's state for pages; null if there is no such bot. If the server does not answer, the data comes from
// the cache.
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

// Asks the server for all songs of a playlist. Until they have arrived, the old ones are shown.
boost::asio::awaitable<void> reload_playlist_songs(std::shared_ptr<Tab> tab, std::int64_t playlist_id);

}  // namespace kq
