/*
 * Reads and changes the settings of a bot, which lie in two places on the server: in the
 * properties of the bot's client and in those of its playlist. Reading asks for the playlist anew,
 * puts it into the BotCache and merges both places into one object. Writing sends at most one
 * command for each place, then drops the cached playlist if that was changed.
 */
#include "base/text.h"
#include "features/bots/bot_state.h"
#include "features/bots/requests.h"
#include "session/current_tab.h"
#include "session/properties.h"

namespace kq {
namespace {

// A setting's name in requests, and the server's property for it.
using Names = std::pair<const char*, const char*>;
// The flags serve reading and writing, but `playlist_numbers` only writing, since get_settings
// limits each number in its own way. A new number therefore needs a line there as well.
constexpr Names client_flags[] = {{"channelCommander", "client_is_channel_commander"},
                                  {"prioritySpeaker", "client_is_priority_speaker"},
                                  {"notifySongChange", "client_flag_notify_song_change"}},
                playlist_numbers[] = {{"replayMode", "playlist_replay_mode"},
                                      {"maxPlaylistSize", "playlist_max_songs"}};
constexpr Names playlist_flag = {"deletePlayed", "playlist_flag_delete_played"};

Task<Json> get_settings(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto id = text_or_member(request.payload, "botId");
    auto bot = CO_TRY(co_await find_bot(tab, id, BotStateMode::subscribe));
    if (bot.playlist_id > 0) {
        auto rows =
            co_await ask_for_list(tab, "playlistinfo", {{"playlist_id", std::to_string(bot.playlist_id)}});
        // A failed or empty answer does not end the request: an older entry stays in the cache and
        // is used below, and without one the settings are read from an empty map.
        if (rows && !rows->empty()) tab->of_login<BotCache>().playlists[bot.playlist_id] = rows->front();
    }
    auto client = bot_client(*tab, bot.client_id);
    auto& playlists = tab->of_login<BotCache>().playlists;
    auto known = playlists.find(bot.playlist_id);
    auto playlist = known == playlists.end() ? PropertyMap() : known->second;

    Json settings{{"botId", id}, {"name", bot.name}};
    for (auto [name, property] : client_flags) settings[name] = prop_text(client, property) == "1";
    settings[playlist_flag.first] = prop_text(playlist, playlist_flag.second) == "1";
    // Keeps what the page gets within 0 to 3: a mode of 5 is shown as 3, and -1 as 0.
    settings["replayMode"] =
        std::clamp(integer_of(playlist, "playlist_replay_mode"), std::int64_t(0), std::int64_t(3));
    settings["maxPlaylistSize"] = std::max(integer_of(playlist, "playlist_max_songs"), std::int64_t(0));
    co_return settings;
}

// Only a JSON true or false counts. If the key is absent or holds something else, such as the text
// "1", nothing is added and the setting stays as it is.
void add_flag(Parameters& changes, const Json& payload, Names names) {
    if (auto flag = member(payload, names.first); flag && flag->is_boolean())
        changes.emplace_back(names.second, flag->get<bool>() ? "1" : "0");
}

Task<Json> edit_settings(TabRegistry& tabs, IpcRequest& request) {
    auto& payload = request.payload;
    auto tab = CO_TRY(current_tab(tabs, request));
    auto bot = CO_TRY(co_await find_bot(tab, request.text("botId"), BotStateMode::subscribe));

    Parameters client{{"clid", std::to_string(bot.client_id)}};
    if (auto name = trimmed_text_at(payload, "name"); !name.empty())
        client.emplace_back("client_nickname", name);
    for (auto names : client_flags) add_flag(client, payload, names);
    // The id is already in the list, so a size of 1 means that there is nothing to change. A
    // payload with only "replayMode" leaves this list at 1 and brings the playlist's to 2, so just
    // "playlistedit" is sent.
    if (client.size() > 1) CO_TRY(co_await send_if_logged_in(tab, "clientedit", std::move(client)));

    Parameters playlist{{"playlist_id", std::to_string(bot.playlist_id)}};
    for (auto [name, property] : playlist_numbers)
        if (auto number = lenient_integer_at(payload, name))
            playlist.emplace_back(property, std::to_string(*number));
    add_flag(playlist, payload, playlist_flag);
    if (playlist.size() > 1) {
        // Checked only when a playlist setting is to change, so that a bot without a playlist can
        // still be renamed. Changes to the client have already been sent when this fails.
        if (bot.playlist_id < 1) co_return fail("failure.botPlaylistNone");
        CO_TRY(co_await send_if_logged_in(tab, "playlistedit", std::move(playlist)));
        tab->of_login<BotCache>().playlists.erase(bot.playlist_id);
    }
    log_bot_line(*tab, "log.botSettingsSaved");
    co_return nullptr;
}

}  // namespace

const BotRequests settings_requests = {
    {"bot:get-settings", get_settings},
    {"bot:edit-settings", edit_settings},
};

}  // namespace kq
