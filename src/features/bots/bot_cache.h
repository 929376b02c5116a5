#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "runtime/semaphore.h"
#include "session/registry.h"

namespace kq {

struct Song {
    std::int64_t id = 0;
    std::string title, description, url;
    std::string thumbnail_url;  // "" = none
    std::int64_t duration = 0;  // milliseconds
};

using Songs = std::vector<Song>;  // in the order of their arrival, each id once

// Servers send the data of music bots in pieces: properties of the client, updates about its player, and
// lists of songs. This cache collects them, separately for each login.
struct BotCache {
    std::map<std::int64_t, PropertyMap> clients;    // properties of bots, by client id
    std::map<std::int64_t, PropertyMap> players;    // player and track, by the bot's database id
    std::map<std::int64_t, PropertyMap> playlists;  // by playlist id
    std::map<std::int64_t, Songs> songs;            // by playlist id
    // While playlists are being loaded: their songs that have arrived so far, by playlist id.
    std::map<std::int64_t, std::shared_ptr<Songs>> loading;
    // Pairs of a bot and its current song. For each pair, the playlist was already requested again, because
    // the song had no title.
    std::set<std::pair<std::int64_t, std::int64_t>> metadata_reloads;
    Semaphore seeks{1};                      // one jump within a song after the other, see `bot:seek`
    std::size_t new_bytes = 0;               // bytes received since the cache's size was last measured
    std::int64_t current_playlist_id = 0;    // the playlist of rows without a playlist id
    static inline std::uint64_t logins = 0;  // counts the logins of all tabs
    // One version number for all playlists together. It grows with every change, so pages can tell whether
    // their playlist is outdated. The upper 32 bits are different for each login, so that no number is used
    // twice.
    std::uint64_t song_changes = ++logins << 32;
};

// Keeps the cache of each connection up to date.
void follow_bots(TabRegistry& tabs);

// All known properties of a bot's client. Empty if the client is not on the server, or is no bot.
PropertyMap bot_client(Tab& tab, std::int64_t client_id);
void update_bot_from_client(Tab& tab, const PropertyMap& news);

// Merges the client's properties with the data of its player and track. If both have a property, the player's
// value is used.
PropertyMap merged_bot_properties(const BotCache& cache, PropertyMap client);
// Takes the current track's title, description and picture from the playlist if the server has left them out.
void complete_bot_track(const BotCache& cache, PropertyMap& track);
// Whether the current track has no title, so that we can only show its number or address.
bool is_title_unknown(const BotCache& cache, const PropertyMap& client);

// Returns a bot's state for pages. `id` is the name by which the page knows the bot. `known_version` is the
// "playlistVersion" that the page has already. If it is still the newest version, the long list of songs is
// left out.
Json build_bot_state(const BotCache& cache, const PropertyMap& client, const std::string& id,
                     const std::string& known_version = "");

}  // namespace kq
