/*
 * Answers what a music bot is doing now, from the cache of the current login, and first asks the
 * server for newer data if the mode wants it. Only the rows of "clientinfo" are read here; for the
 * other commands, the helpers wait for the answer and then look into the cache. When a track lacks
 * its title, they fall back on the playlist, which is collected aside and replaced as a whole. A
 * new login can happen during such a wait, so the cache is looked up again afterwards.
 */
#include "features/bots/bot_state.h"

#include "base/numbers.h"
#include "base/text.h"
#include "session/event_log.h"
#include "session/node_ids.h"
#include "session/properties.h"

namespace kq {
namespace {

// The first character must be a digit, so "-5" and "+5" are refused before the number is parsed.
std::optional<std::int64_t> parse_client_ref(std::string_view reference) {
    auto text = bare_client_id(trim(reference));
    if (text.empty() || text[0] < '0' || text[0] > '9') return {};
    return parse_integer(text);
}

// Sends a command that requests new data for the cache of music bots. If the server refuses it, this adds a
// line to the event log, and the cache does not change.
boost::asio::awaitable<bool> send_bot_command(std::shared_ptr<Tab> tab, std::string command,
                                              Parameters params, const char* failure) {
    auto done = co_await ask_for_list(tab, std::move(command), std::move(params));
    // Other errors, those without a code from the server, are not logged. The caller learns of
    // them only through the result false.
    if (!done && done.error().server_code)
        log_event(*tab,
                  make_error("failure.because",
                             {{"failure", make_error(failure)}, {"reason", quoted_words(done.error())}}),
                  "warn");
    co_return done.has_value();
}

boost::asio::awaitable<void> refresh_client_info(std::shared_ptr<Tab> tab, std::int64_t client_id) {
    auto id = std::to_string(client_id);
    auto rows = co_await ask_for_list(tab, "clientinfo", {{"clid", id}});
    if (!rows) co_return;
    // A row without "clid" counts as the answer too, and gets the id that was asked for. Rows of
    // other clients are skipped, and after the first match the rest is ignored.
    for (auto& row : *rows)
        if (!row.contains("clid") || row["clid"] == id) {
            row["clid"] = id;
            update_bot_from_client(*tab, row);
            co_return;
        }
}

boost::asio::awaitable<bool> ask_player(std::shared_ptr<Tab> tab, std::int64_t database_id) {
    return send_bot_command(tab, "musicbotplayerinfo", {{"bot_id", std::to_string(database_id)}},
                            "failure.botNotLoaded");
}

// Changes the cached track in place, and looks up the cache by itself, so it can be called after
// any wait. Does nothing for a player that is not cached.
void refresh_current_track(Tab& tab, std::int64_t database_id) {
    auto& cache = tab.of_login<BotCache>();
    if (auto player = cache.players.find(database_id); player != cache.players.end())
        complete_bot_track(cache, player->second);
}

boost::asio::awaitable<void> refresh_player(std::shared_ptr<Tab> tab, std::int64_t client_id,
                                            std::int64_t database_id) {
    co_await ask_player(tab, database_id);
    auto client = bot_client(*tab, client_id);
    auto player = merged_bot_properties(tab->of_login<BotCache>(), client);
    // For such a track, the client's properties are requested as well, and the search for a
    // missing title below is skipped.
    if (prop_text(player, "player_seekable") == "0" || integer_of(player, "player_max_index") < 1) {
        co_await refresh_client_info(tab, client_id);
        co_return;
    }
    // This comes before the check for a missing title, because songs that are cached already may
    // supply it without another request.
    refresh_current_track(*tab, database_id);
    auto& cache = tab->of_login<BotCache>();
    auto playlist = integer_of(player, "client_playlist_id"), song = integer_of(player, "song_id");
    if (playlist < 1 || song < 1 || !is_title_unknown(cache, client)) co_return;
    // The pair is stored before the reload, so each song causes at most one reload per bot and
    // login. Without this, a song that has no title in the playlist either would load the whole
    // list again with every refresh.
    if (!cache.metadata_reloads.emplace(database_id, song).second) co_return;
    co_await reload_playlist_songs(tab, playlist);
    refresh_current_track(*tab, database_id);
}

boost::asio::awaitable<void> subscribe_to_player(std::shared_ptr<Tab> tab, std::int64_t client_id,
                                                 std::int64_t database_id) {
    // Subscribes before asking for the player, so that no change between the two commands is
    // missed. If the subscription is refused, the player is still requested.
    co_await send_bot_command(tab, "musicbotsetsubscription", {{"bot_id", std::to_string(database_id)}},
                              "failure.botNews");
    co_await ask_player(tab, database_id);
    auto client = bot_client(*tab, client_id);
    auto& cache = tab->of_login<BotCache>();
    auto playlist = integer_of(merged_bot_properties(cache, client), "client_playlist_id");
    auto songs = cache.songs.find(playlist);
    // The list is loaded only if it is missing or empty, or if it cannot name the current song.
    // Without a playlist the id is 0, and the reload returns at once.
    if (songs != cache.songs.end() && !songs->second.empty() && !is_title_unknown(cache, client)) co_return;
    co_await reload_playlist_songs(tab, playlist);
    refresh_current_track(*tab, database_id);
}

}  // namespace

boost::asio::awaitable<void> reload_playlist_songs(std::shared_ptr<Tab> tab, std::int64_t playlist_id) {
    if (playlist_id < 1 || !tab->session.is_connected()) co_return;
    auto songs = std::make_shared<Songs>();
    // If this playlist is being loaded already, the second caller returns at once and does not
    // wait for the first.
    if (!tab->of_login<BotCache>().loading.try_emplace(playlist_id, songs).second) co_return;
    tab->of_login<BotCache>().current_playlist_id = playlist_id;
    auto id = std::to_string(playlist_id);
    co_await send_bot_command(tab, "playlistsetsubscription", {{"playlist_id", id}}, "failure.playlistNews");
    bool is_told =
        co_await send_bot_command(tab, "playlistsonglist", {{"playlist_id", id}, {"extract-metadata", "1"}},
                                  "failure.playlistNotLoaded");
    // some songs arrive only after the server's answer, so wait for them
    constexpr milliseconds stragglers{250};
    co_await tab->registry.runtime.sleep_for(stragglers);

    auto& cache = tab->of_login<BotCache>();
    auto loading = cache.loading.find(playlist_id);
    // A new login has a cache of its own, where the entry is missing or belongs to another load.
    // Comparing the pointers tells the two apart, so songs of the old login never get into the new
    // cache.
    if (loading == cache.loading.end() || loading->second != songs)
        co_return;  // there was a new login meanwhile
    // Removed even if the server refused the list, or else this playlist could not be loaded again
    // during this login. The local pointer keeps the songs alive.
    cache.loading.erase(loading);
    if (!is_told) co_return;
    cache.songs[playlist_id] = std::move(*songs);
    ++cache.song_changes;
}

Task<Json> load_bot_state(std::shared_ptr<Tab> tab, std::string reference, BotStateMode mode,
                          std::string known_version) {
    auto id = parse_client_ref(reference);
    if (!id || !tab->session.clients.find(*id)) co_return nullptr;
    // This has to come first, since the database id read below is among the client's properties,
    // and both helpers need it.
    if (mode == BotStateMode::subscribe && tab->session.is_connected())
        co_await refresh_client_info(tab, *id);
    auto database_id = integer_of(bot_client(*tab, *id), "client_database_id");
    if (database_id < 1) co_return nullptr;
    if (mode == BotStateMode::subscribe) co_await subscribe_to_player(tab, *id, database_id);
    if (mode == BotStateMode::refresh) co_await refresh_player(tab, *id, database_id);
    // Read again, since the properties may have changed during the requests above.
    auto client = bot_client(*tab, *id);
    if (client.empty()) co_return nullptr;  // the bot has left meanwhile
    co_return build_bot_state(tab->of_login<BotCache>(), client, reference, known_version);
}

// Numbers that the state lacks become 0, which find_bot_with_playlist takes for "no playlist".
BotRef bot_ref_from_json(const Json& state) {
    auto integer = [&](const char* key) { return integer_at(state, key).value_or(0); };
    return {text_at(state, "name"), integer("clientId"), integer("botDatabaseId"), integer("playlistId"),
            integer("replayIndex")};
}

Task<BotRef> find_bot(std::shared_ptr<Tab> tab, std::string reference, BotStateMode mode) {
    auto state = CO_TRY(co_await load_bot_state(tab, std::move(reference), mode));
    if (state.is_null()) co_return fail("failure.botGone");
    co_return bot_ref_from_json(state);
}

Task<BotRef> find_bot_with_playlist(std::shared_ptr<Tab> tab, std::string reference, BotStateMode mode) {
    auto bot = CO_TRY(co_await find_bot(tab, std::move(reference), mode));
    if (bot.playlist_id < 1) co_return fail("failure.botPlaylistNone");
    co_return bot;
}

}  // namespace kq
