#include "features/bots/bot_cache.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>

#include "base/clean_text.h"
#include "base/numbers.h"
#include "base/text.h"
#include "session/client_kind.h"
#include "session/properties.h"

namespace kq {
namespace {

// Limits against malicious servers. Honest servers stay below them.
constexpr std::size_t most_songs = 20'000, most_entries = 2'000, most_properties = 256;
constexpr std::size_t most_bytes = 64 << 20;  // for the whole cache
// Limits for the playlist that is sent to pages. The whole playlist is sent again after each change, and
// changes may happen every second.
constexpr std::size_t most_shown_bytes = 2 << 20, longest_title = 300, longest_description = 500;

// A music bot is a client of the server. These properties of the client describe its player, like the volume
// and the current track.
constexpr std::array player_track_keys = {"player_state",
                                          "player_title",
                                          "player_description",
                                          "player_volume",
                                          "player_replay_index",
                                          "player_buffered_index",
                                          "player_max_index",
                                          "player_seekable",
                                          "song_id",
                                          "song_url",
                                          "song_title",
                                          "song_description",
                                          "song_thumbnail",
                                          "song_metadata_title",
                                          "song_metadata_description",
                                          "song_metadata_thumbnail_url",
                                          "client_playlist_id"};

using Names = std::initializer_list<const char*>;

constexpr Names titles = {"song_metadata_title", "player_title", "song_title"},
                descriptions = {"player_description", "song_description", "song_metadata_description"},
                thumbnails = {"song_thumbnail", "song_metadata_thumbnail_url"}, addresses = {"song_url"};

std::string first_nonempty_value(const PropertyMap& row, Names names) {
    for (auto name : names)
        if (auto value = prop_text(row, name); !value.empty()) return value;
    return {};
}

// The title that we give to a song without a name.
std::string number_title(std::int64_t song_id) {
    return "Titel " + std::to_string(song_id);
}

// Returns the song's own title. Returns "" if the song has none, and `title` only contains its number or URL
// instead.
std::string name_of(const Song& song) {
    return song.title == number_title(song.id) || song.title == song.url ? "" : song.title;
}

// Finds or creates the entry with this id. Returns null if the server has sent more entries than we keep.
template <class Map>
auto* entry_of(Map& map, std::int64_t id) {
    return map.contains(id) || map.size() < most_entries ? &map[id] : nullptr;
}

std::size_t cost(const PropertyMap& map) {
    std::size_t bytes = 0;
    for (auto& [key, value] : map) bytes += 100 + key.size() + value.size();
    return bytes;
}

std::size_t text_size(const Song& song) {
    return song.title.size() + song.description.size() + song.url.size() + song.thumbnail_url.size();
}

// Call this before storing new data from the server in the cache. If the cache has become too large, this
// function empties it.
void limit_size(BotCache& cache, const PropertyMap& news) {
    cache.new_bytes += cost(news);
    if (cache.new_bytes < most_bytes / 8) return;
    cache.new_bytes = 0;
    std::size_t bytes = 0;
    for (auto* kept : {&cache.clients, &cache.players, &cache.playlists})
        for (auto& [id, map] : *kept) bytes += cost(map);
    for (auto& [playlist, songs] : cache.songs)
        for (auto& song : songs) bytes += sizeof song + text_size(song);
    if (bytes < most_bytes) return;
    cache.clients.clear();
    cache.players.clear();
    cache.playlists.clear();
    cache.songs.clear();
    ++cache.song_changes;
}

void merge_properties(PropertyMap& map, const PropertyMap& news) {
    for (auto& [key, value] : news)
        if (map.contains(key) || map.size() < most_properties) map.insert_or_assign(key, limited_text(value));
}

std::string song_text(const std::string& text) {
    return first_characters(text, 2000);
}

Song song_from_row(const PropertyMap& row) {
    Song song{
        .id = integer_of(row, "song_id"),
        .title = song_text(first_nonempty_value(row, {"song_metadata_title", "song_title", "song_url"})),
        .description = first_characters(
            first_nonempty_value(row, {"song_metadata_description", "song_description", "song_url_loader"}),
            longest_description),
        .url = song_text(prop_text(row, "song_url")),
        .thumbnail_url = song_text(prop_text(row, "song_metadata_thumbnail_url")),
        .duration =
            integer_of(row, row.contains("song_metadata_length") ? "song_metadata_length" : "song_length")};
    if (song.title.empty()) song.title = number_title(song.id);
    if (song.thumbnail_url == "none") song.thumbnail_url.clear();
    return song;
}

void put_song(Songs& songs, const Song& song) {
    if (auto known = std::ranges::find(songs, song.id, &Song::id); known != songs.end())
        *known = song;
    else if (songs.size() < most_songs)
        songs.push_back(song);
}

bool is_full(const BotCache& cache) {
    std::size_t count = 0;
    for (auto& [playlist, songs] : cache.songs) count += songs.size();
    return count >= most_songs;
}

// Returns the ids of the playlist and the song to which a row belongs. If the row has no song id, both are 0.
std::pair<std::int64_t, std::int64_t> place_of(const BotCache& cache, const PropertyMap& row) {
    auto playlist = integer_of(row, "playlist_id", cache.current_playlist_id),
         song = integer_of(row, "song_id");
    return playlist < 1 || song < 1 ? std::pair<std::int64_t, std::int64_t>() : std::pair(playlist, song);
}

void song_listed(Tab& tab, const Command& news) {
    auto& cache = tab.of_login<BotCache>();
    limit_size(cache, news.params);
    auto playlist = place_of(cache, news.params).first;
    if (!playlist) return;
    // The next rows may have no playlist id. They then belong to this playlist, too.
    cache.current_playlist_id = playlist;
    auto song = song_from_row(news.params);
    auto loading = cache.loading.find(playlist);
    if (loading != cache.loading.end()) put_song(*loading->second, song);
    if (loading == cache.loading.end() || news.name == "notifyplaylistsongadd")
        if (auto songs = entry_of(cache.songs, playlist); songs && !is_full(cache)) {
            put_song(*songs, song);
            ++cache.song_changes;
        }
}

void song_removed(Tab& tab, const Command& news) {
    auto& cache = tab.of_login<BotCache>();
    auto [playlist, song] = place_of(cache, news.params);
    auto is_it = [id = song](const Song& other) { return other.id == id; };
    if (auto known = cache.songs.find(playlist); known != cache.songs.end())
        cache.song_changes += std::erase_if(known->second, is_it);
    if (auto loading = cache.loading.find(playlist); loading != cache.loading.end())
        std::erase_if(*loading->second, is_it);
}

void playlist_told(Tab& tab, const Command& news) {
    auto id = integer_of(news.params, "playlist_id");
    if (id < 1) return;
    limit_size(tab.of_login<BotCache>(), news.params);
    if (auto playlist = entry_of(tab.of_login<BotCache>().playlists, id)) {
        playlist->clear();
        merge_properties(*playlist, news.params);
    }
}

void forget_track(PropertyMap& told) {
    for (auto& names : {addresses, titles, descriptions, thumbnails})
        for (auto name : names) told.erase(name);
}

// Stores new properties of a player. If the track has changed, the properties of the previous track are
// removed.
void tell_player(BotCache& cache, std::int64_t id, const PropertyMap& news) {
    auto player = id < 1 ? nullptr : entry_of(cache.players, id);
    if (!player) return;
    auto changes = [&](const char* key) {
        auto known = player->find(key);
        return news.contains(key) && (known == player->end() || known->second != limited_text(news.at(key)));
    };
    if (changes("song_id") || changes("song_url")) {
        forget_track(*player);
        for (auto& [number, client] : cache.clients)
            if (integer_of(client, "client_database_id") == id) forget_track(client);
        cache.metadata_reloads.erase({id, integer_of(news, "song_id", integer_of(*player, "song_id"))});
    }
    merge_properties(*player, news);
    complete_bot_track(cache, *player);
}

void player_told(Tab& tab, const Command& news) {
    limit_size(tab.of_login<BotCache>(), news.params);
    tell_player(tab.of_login<BotCache>(), integer_of(news.params, "bot_id"), news.params);
}

void client_told(Tab& tab, const Command& news) {
    update_bot_from_client(tab, news.params);
}

// Removes a client that has left: the server may give its number to another client.
void client_gone(Tab& tab, const Command& news) {
    tab.of_login<BotCache>().clients.erase(integer_of(news.params, "clid"));
}

const Song* find_song(const BotCache& cache, std::int64_t playlist, std::int64_t id) {
    auto songs = cache.songs.find(playlist);
    if (id < 1 || songs == cache.songs.end()) return nullptr;
    auto song = std::ranges::find(songs->second, id, &Song::id);
    return song == songs->second.end() ? nullptr : &*song;
}

const char* status_text(std::int64_t player_state) {
    constexpr std::array texts = {"Schläft", "Lädt", "Wiedergabe", "Pausiert", "Gestoppt"};
    return player_state < 0 || player_state >= std::int64_t(texts.size()) ? "Unbekannt"
                                                                          : texts[std::size_t(player_state)];
}

Json song_to_json(const Song& song) {
    Json json{{"id", song.id},
              {"title", first_characters(clean_line(song.title), longest_title)},
              {"description", clean_line(song.description)},
              {"url", song.url},
              {"duration", song.duration}};
    if (!song.thumbnail_url.empty()) json["thumbnailUrl"] = song.thumbnail_url;
    return json;
}

// Returns the title of the current track. It may come from three sources: the player, the bot's client, or
// the playlist. They are tried in this order. If the player only repeats the playlist's title, the client may
// still have a better one.
std::string track_title(const BotCache& cache, const PropertyMap& client, const Song* song) {
    auto listed = song ? name_of(*song) : "";
    auto player = cache.players.find(integer_of(client, "client_database_id"));
    const std::array told = {
        player == cache.players.end() ? std::string() : first_nonempty_value(player->second, titles),
        first_nonempty_value(client, titles)};
    for (auto& title : told)
        if (!title.empty() && title != listed) return title;
    return listed;
}

}  // namespace

void follow_bots(TabRegistry& tabs) {
    // Servers do not report when a client leaves from a hidden channel, and may give its number to a new
    // client. So when a client enters, everything that was stored under its number is removed.
    for (auto name : {"notifyclientleftview", "notifycliententerview"}) tabs.follow(name, client_gone);
    for (auto name : {"notifycliententerview", "notifyclientupdated", "notifyclientinfo"})
        tabs.follow(name, client_told);
    tabs.follow("notifyplaylistinfo", playlist_told);
    for (auto name : {"notifyplaylistsongadd", "notifyplaylistsonglist"}) tabs.follow(name, song_listed);
    tabs.follow("notifyplaylistsongremove", song_removed);
    tabs.follow("notifymusic*", player_told);
}

PropertyMap bot_client(Tab& tab, std::int64_t client_id) {
    auto listed = tab.session.clients.find(client_id);
    auto& known = tab.of_login<BotCache>().clients;
    auto more = known.find(client_id);
    if (!listed || (more == known.end() && client_type_exact(*listed) != 4)) return {};
    auto client = *listed;
    if (more != known.end()) {
        forget_track(client);  // the client list may still have the previous track's properties
        client.insert(more->second.begin(), more->second.end());
    }
    return client;
}

void update_bot_from_client(Tab& tab, const PropertyMap& news) {
    auto id = integer_of(news, "clid");
    if (id < 1) return;
    auto& cache = tab.of_login<BotCache>();
    auto listed = tab.session.clients.find(id);
    bool is_bot = cache.clients.contains(id) || client_type_exact(news) == 4 ||
                  (listed && client_type_exact(*listed) == 4);
    auto client = is_bot ? entry_of(cache.clients, id) : nullptr;
    if (!client) return;
    limit_size(cache, news);
    client = &cache.clients[id];
    merge_properties(*client, news);

    auto database_id = integer_of(*client, "client_database_id");
    if (database_id < 1 && listed) database_id = integer_of(*listed, "client_database_id");
    PropertyMap player;
    for (auto key : player_track_keys)
        if (auto told = news.find(key); told != news.end()) player.insert(*told);
    if (player.empty()) return;
    tell_player(cache, database_id, player);
    // If the track has changed, `tell_player` has removed all properties of the track from `client`. But
    // `client` already had the properties of the new track, so add them again.
    merge_properties(*client, player);
}

PropertyMap merged_bot_properties(const BotCache& cache, PropertyMap client) {
    auto player = cache.players.find(integer_of(client, "client_database_id"));
    if (player != cache.players.end())
        for (auto& [key, value] : player->second) client.insert_or_assign(key, value);
    return client;
}

void complete_bot_track(const BotCache& cache, PropertyMap& track) {
    auto song = find_song(cache, integer_of(track, "client_playlist_id"), integer_of(track, "song_id"));
    if (!song) return;
    auto complete = [&](Names names, const char* key, const std::string& value) {
        if (!value.empty() && first_nonempty_value(track, names).empty()) track[key] = value;
    };
    complete(addresses, "song_url", song->url);
    complete(titles, "player_title", name_of(*song));
    complete(descriptions, "player_description", song->description);
    complete(thumbnails, "song_thumbnail", song->thumbnail_url);
}

bool is_title_unknown(const BotCache& cache, const PropertyMap& client) {
    auto track = merged_bot_properties(cache, client);
    complete_bot_track(cache, track);
    auto id = integer_of(track, "song_id");
    if (id < 1) return false;
    auto title = first_nonempty_value(track, titles);
    if (title.empty())
        if (auto song = find_song(cache, integer_of(track, "client_playlist_id"), id)) title = song->title;
    return title.empty() || title == number_title(id) || title == prop_text(track, "song_url");
}

Json build_bot_state(const BotCache& cache, const PropertyMap& client, const std::string& id,
                     const std::string& known_version) {
    auto merged = merged_bot_properties(cache, client);
    auto integer = [&](const char* key) { return integer_of(merged, key); };
    auto state = integer("player_state"), playlist = integer("client_playlist_id"),
         song_id = integer("song_id");
    Json json{{"id", id},
              {"name", clean_line(prop_text(client, "client_nickname"))},
              {"status", status_text(state)},
              {"volume", std::lround(clamp_finite(number_of(merged, "player_volume", 1) * 100, 0., 200.))},
              {"clientId", integer_of(client, "clid")},
              {"botDatabaseId", integer_of(client, "client_database_id")},
              {"playerState", state},
              {"playlistId", playlist},
              {"replayIndex", integer("player_replay_index")},
              {"bufferedIndex", integer("player_buffered_index")},
              {"maxIndex", integer("player_max_index")},
              {"seekable", prop_text(merged, "player_seekable") == "1"},
              {"playlistVersion", std::to_string(playlist) + "." + std::to_string(cache.song_changes)}};
    if (json["playlistVersion"] != known_version) {
        auto& list = json["playlist"] = Json::array();
        std::size_t bytes = 0;
        if (auto songs = cache.songs.find(playlist); songs != cache.songs.end())
            for (auto& song : songs->second) {
                bytes += text_size(song);
                if (bytes > most_shown_bytes) break;
                list.push_back(song_to_json(song));
            }
    }

    auto song = find_song(cache, playlist, song_id);
    auto put = [&](const char* key, const std::string& value) {
        if (!value.empty()) json[key] = value;
    };
    if (song_id) json["currentTrackId"] = song_id;
    put("currentTrackUrl", prop_text(merged, "song_url"));
    auto title = track_title(cache, client, song);
    put("currentTrack",
        clean_line(title.empty() ? first_nonempty_value(merged, {"song_url", "player_description"}) : title));
    auto thumbnail = prop_text(merged, "song_metadata_thumbnail_url");
    if (thumbnail == "none") thumbnail.clear();
    if (thumbnail.empty()) thumbnail = prop_text(merged, "song_thumbnail");
    put("thumbnailUrl", thumbnail.empty() && song ? song->thumbnail_url : thumbnail);
    return json;
}

}  // namespace kq
