#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "session/registry.h"

namespace kq {

struct Song {
    std::int64_t id = 0;
    std::string title, description, url;
    std::string thumbnail_url;  // "" = none
    std::int64_t duration = 0;  // milliseconds
};

using Songs = std::vector<Song>;  // in the order of their arrival, each id once

// Servers tell about music bots piece by piece: some of it as properties of the client, some as news of the
// player, some in the lists of songs. What they have told is kept for each connection, until the next login
// there.
struct BotCache {
    std::map<std::int64_t, PropertyMap> clients;             // of bots, by client id
    std::map<std::int64_t, PropertyMap> players;             // player and track, by the bot's database id
    std::map<std::int64_t, PropertyMap> playlists;           // by playlist id
    std::map<std::int64_t, Songs> songs;                     // by playlist id
    std::map<std::int64_t, std::shared_ptr<Songs>> loading;  // lists that are on their way, likewise
    std::set<std::pair<std::int64_t, std::int64_t>>
        metadata_reloads;                         // (bot, song) whose title was asked for
    std::size_t new_bytes = 0;                    // told since somebody has looked how much is kept
    std::int64_t current_playlist_id = 0;         // where songs belong whose row does not say it
    static inline std::uint64_t logins = 0;       // of all tabs
    std::uint64_t song_changes = ++logins << 32;  // in any playlist; never as many as in another login
};

// Keeps the cache of each connection up to date.
void follow_bots(TabRegistry& tabs);

// Everything that is known of a bot's client; empty when it is nobody in the server's list, or no bot.
PropertyMap bot_client(Tab& tab, std::int64_t client_id);
void update_bot_from_client(Tab& tab, const PropertyMap& news);

// The newest that is known of player and track, over what the client says of itself.
PropertyMap merged_bot_properties(const BotCache& cache, PropertyMap client);
// Title, description and picture of the current track, where the server has left them out, out of the
// playlist.
void parse_bot_track(const BotCache& cache, PropertyMap& track);
// Whether all we could call the current track is its number or address.
bool is_title_unknown(const BotCache& cache, const PropertyMap& client);

// A bot as the pages see it. `id` is what they have called it. Long playlists are left out for whoever has
// them already, which the "playlistVersion" of an earlier state tells.
Json build_bot_state(const BotCache& cache, const PropertyMap& client, const std::string& id,
                     const std::string& known_version = "");

}  // namespace kq
