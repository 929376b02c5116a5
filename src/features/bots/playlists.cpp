/*
 * Manages the playlists of a server and the songs in them. The requests about a playlist itself
 * take its id from the payload, while those about songs name a bot and work on the playlist it
 * has. They share the BotCache of the login: info stores a playlist's properties there, edit and
 * remove drop them, and the song requests bring the list of songs up to date. These updates come
 * after the CO_TRY of the server command, so a refused command leaves them undone.
 */
#include "base/clean_text.h"
#include "features/bots/bot_state.h"
#include "features/bots/requests.h"
#include "features/files/channel_files.h"
#include "session/current_tab.h"
#include "session/properties.h"

namespace kq {
namespace {

Parameters of_playlist(std::int64_t id) {
    return {{"playlist_id", std::to_string(id)}};
}

// The two texts pass through clean_line before a page gets them; info, in contrast, hands on the
// properties as they are, under the server's names.
Json playlist_to_json(const PropertyMap& row) {
    auto integer = [&](const char* key) { return integer_of(row, key); };
    return {{"id", integer("playlist_id")},
            {"title", clean_line(prop_text(row, "playlist_title"))},
            {"type", integer("playlist_type")},
            {"ownerDatabaseId", integer("playlist_owner_dbid")},
            {"ownerName", clean_line(prop_text(row, "playlist_owner_name"))},
            {"botDatabaseId", integer("playlist_bot_id")},
            {"neededPowerModify", integer("needed_power_modify")},
            {"neededPowerPermissionModify", integer("needed_power_permission_modify")},
            {"neededPowerDelete", integer("needed_power_delete")},
            {"neededPowerSongAdd", integer("needed_power_song_add")},
            {"neededPowerSongMove", integer("needed_power_song_move")},
            {"neededPowerSongRemove", integer("needed_power_song_remove")}};
}

Task<Json> list(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    // Starts as an array, so that a list without usable rows reaches the page as [] and not as
    // null.
    Json playlists = Json::array();
    for (auto& row : CO_TRY(co_await ask_for_list(tab, "playlistlist")))
        if (integer_of(row, "playlist_id") > 0) playlists.push_back(playlist_to_json(row));
    co_return playlists;
}

Task<Json> info(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(playlist_id_of_payload(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_list(tab, "playlistinfo", of_playlist(id)));
    // An empty answer also replaces the entry, so that older properties do not stay in the cache
    // as if they were current.
    auto& playlist = tab->of_login<BotCache>().playlists[id] = rows.empty() ? PropertyMap() : rows.front();
    Json texts = Json::object();
    for (auto& [key, value] : playlist) texts[key] = value;
    co_return texts;
}

Task<Json> create(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_list(tab, "playlistcreate"));
    auto id = rows.empty() ? 0 : integer_of(rows.front(), "playlist_id");
    // The server has accepted the command by now, but without an id the page could not refer to
    // the new playlist, so this is reported as a failure and no success is logged.
    if (id < 1) co_return fail("failure.playlistCreatedUnseen");
    log_bot_line(*tab, "log.playlistCreated");
    co_return id;
}

Task<Json> edit(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(playlist_id_of_payload(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    auto changes = of_playlist(id);
    // Only texts that the request contains are sent; the server hears nothing about the other
    // property.
    if (auto title = optional_text_at(request.payload, "title"))
        changes.emplace_back("playlist_title", *title);
    if (auto description = optional_text_at(request.payload, "description"))
        changes.emplace_back("playlist_description", *description);
    CO_TRY(co_await send_if_logged_in(tab, "playlistedit", std::move(changes)));
    // The entry is dropped, not patched with the changes; info and get_settings fill it again from
    // the server's answer.
    tab->of_login<BotCache>().playlists.erase(id);
    co_return nullptr;
}

Task<Json> remove(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(playlist_id_of_payload(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    CO_TRY(co_await send_if_logged_in(tab, "playlistdelete", of_playlist(id)));
    auto& cache = tab->of_login<BotCache>();
    cache.playlists.erase(id);
    // erase returns how many entries it has removed, so the counter rises only if songs of this
    // playlist were in the cache.
    cache.song_changes += cache.songs.erase(id);
    log_bot_line(*tab, "log.playlistDeleted");
    co_return nullptr;
}

// The last step of both ways to add a song. The type tells the server how to read the address:
// "url" for a link, "channel" for the combined text that add_file_song builds.
Task<> add_to(std::shared_ptr<Tab> tab, const BotRef& bot, std::string address, const char* type) {
    auto song = of_playlist(bot.playlist_id);
    song.emplace_back("url", std::move(address));
    song.emplace_back("type", type);
    CO_TRY(co_await send_if_logged_in(tab, "playlistsongadd", std::move(song)));
    // Comes after the server has accepted the song, and its outcome does not change the answer of
    // the request.
    co_await reload_playlist_songs(tab, bot.playlist_id);
    co_return Result<>();
}

Task<Json> add_song(TabRegistry& tabs, IpcRequest& request) {
    auto url = request.text("url");
    if (url.empty()) co_return fail("URL fehlt");
    auto tab = CO_TRY(current_tab(tabs, request));
    auto bot = CO_TRY(co_await find_bot_with_playlist(tab, request.text("botId"), BotStateMode::refresh));
    CO_TRY(co_await add_to(tab, bot, url, "url"));
    log_bot_line(*tab, "log.songAdded");
    co_return nullptr;
}

// Adds a song from a channel's files to the playlist. The server expects the channel, the path and the name
// of the file in one text, written like the parameters of a command.
Task<Json> add_file_song(TabRegistry& tabs, IpcRequest& request) {
    auto name = request.text("name"), path = request.text("path");
    if (name.empty()) co_return fail("Dateiname fehlt");
    auto tab = CO_TRY(current_tab(tabs, request));
    auto bot = CO_TRY(co_await find_bot_with_playlist(tab, request.text("botId"), BotStateMode::refresh));
    auto channel = CO_TRY(channel_id_arg(request.payload));
    // The path must start with a slash before it is escaped: "music" becomes "/music", and an
    // empty path becomes "/", the top folder.
    if (!path.starts_with('/')) path.insert(0, "/");
    // Each value is escaped by itself, so that the spaces and equals signs between the three parts
    // keep their meaning as separators. Escaping the finished text would lose them.
    auto address =
        "cid=" + std::to_string(channel) + " path=" + escape_value(path) + " name=" + escape_value(name);
    CO_TRY(co_await add_to(tab, bot, std::move(address), "channel"));
    log_bot_line(*tab, "log.fileSongAdded", name);
    co_return nullptr;
}

Task<Json> remove_song(TabRegistry& tabs, IpcRequest& request) {
    auto song = lenient_integer_at(request.payload, "trackId");
    // "songId" counts only if "trackId" gives no number at all. A "trackId" of 0 is a number, so
    // it is not replaced and fails the check below.
    if (!song) song = lenient_integer_at(request.payload, "songId");
    if (song.value_or(0) < 1) co_return fail("Ungültiger Titel");
    auto tab = CO_TRY(current_tab(tabs, request));
    auto state = CO_TRY(co_await load_bot_state(tab, request.text("botId"), BotStateMode::refresh));
    auto playlist = bot_ref_from_json(state).playlist_id;
    // load_bot_state returns the state of the bot and not a playlist, so a bot without one has to
    // be turned away here, before a command with a useless id goes out.
    if (playlist < 1) co_return fail("failure.botPlaylistNone");
    auto params = of_playlist(playlist);
    params.emplace_back("song_id", std::to_string(*song));
    CO_TRY(co_await send_if_logged_in(tab, "playlistsongremove", std::move(params)));
    auto& cache = tab->of_login<BotCache>();
    // erase_if returns the number of removed songs. If no songs of this playlist are cached, the
    // index operator creates an empty list, nothing is removed and the counter stays as it is.
    cache.song_changes +=
        std::erase_if(cache.songs[playlist], [&](auto& other) { return other.id == *song; });
    log_bot_line(*tab, "log.songRemoved");
    // Loaded a second time, because `state` dates from before the removal; the page gets the bot
    // as it is now.
    co_return co_await load_bot_state(tab, request.text("botId"), BotStateMode::refresh);
}

}  // namespace

const BotRequests playlist_requests = {
    {"bot:playlist-list", list},      {"bot:playlist-info", info},          {"bot:playlist-create", create},
    {"bot:playlist-edit", edit},      {"bot:playlist-delete", remove},      {"bot:add-song", add_song},
    {"bot:remove-song", remove_song}, {"bot:add-file-song", add_file_song},
};

}  // namespace kq
