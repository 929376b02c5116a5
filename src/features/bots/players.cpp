/*
 * Handles the pages' requests about a bot and its player: creating, deleting and renaming it,
 * controlling playback, and reading its state. A handler that changes something checks its input,
 * finds the bot through load_bot_state or find_bot, and sends a command with the bot's database id
 * or client id. CO_TRY ends the handler at the first error, so later steps rely on the earlier
 * ones. Handlers that control playback then load the state once more, so that the page gets the
 * result of its action. Jumps within a song also share a semaphore in the cache of the login.
 */
#include <cmath>

#include "base/numbers.h"
#include "features/bots/bot_state.h"
#include "features/bots/requests.h"
#include "features/files/channel_files.h"
#include "session/current_tab.h"

namespace kq {
namespace {

// The position in this list is the number sent to the server, from stop = 0 to seek_backward = 6,
// so the order must not change.
enum PlayerAction { stop, play, pause, next, previous, seek_forward, seek_backward };

Parameters player_action(const BotRef& bot, PlayerAction action) {
    return {{"bot_id", std::to_string(bot.database_id)}, {"action", std::to_string(action)}};
}

// Passes on the page's "playlistVersion", so that an unchanged list of songs is not sent again.
Task<Json> state_of(std::shared_ptr<Tab> tab, const IpcRequest& request, BotStateMode mode) {
    return load_bot_state(tab, text_or_member(request.payload, "botId"), mode,
                          text_at(request.payload, "playlistVersion"));
}

Task<Json> refreshed(std::shared_ptr<Tab> tab, const IpcRequest& request) {
    return state_of(tab, request, BotStateMode::refresh);
}

Task<Json> create(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto channel = CO_TRY(channel_id_arg(request.payload));
    CO_TRY(co_await send_if_logged_in(tab, "musicbotcreate", {{"cid", std::to_string(channel)}}));
    log_bot_line(*tab, "log.botCreated");
    co_return nullptr;
}

Task<Json> remove(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    // The mode subscribe asks for the client's properties before the database id is read, so this
    // does not depend on what was cached before.
    auto bot = CO_TRY(co_await find_bot(tab, request.text("botId"), BotStateMode::subscribe));
    CO_TRY(co_await send_if_logged_in(tab, "musicbotdelete", {{"bot_id", std::to_string(bot.database_id)}}));
    log_bot_line(*tab, "log.botDeleted");
    co_return nullptr;
}

Task<Json> rename(TabRegistry& tabs, IpcRequest& request) {
    auto name = request.text("name");
    if (name.empty()) co_return fail("Name fehlt");
    auto tab = CO_TRY(current_tab(tabs, request));
    auto bot = CO_TRY(co_await find_bot(tab, request.text("botId"), BotStateMode::subscribe));
    // A bot is renamed like a client, by its client id; "musicbotdelete" and the player's actions
    // take the database id instead.
    CO_TRY(co_await send_if_logged_in(tab, "clientedit",
                                      {{"clid", std::to_string(bot.client_id)}, {"client_nickname", name}}));
    log_bot_line(*tab, "log.botRenamed", name);
    co_return nullptr;
}

Task<Json> act(TabRegistry& tabs, IpcRequest& request) {
    // The two seek actions are left out on purpose: they need "units" as well, which only `seek`
    // adds.
    static const std::unordered_map<std::string, PlayerAction> actions = {
        {"stop", stop}, {"play", play}, {"pause", pause}, {"next", next}, {"previous", previous}};
    auto tab = CO_TRY(current_tab(tabs, request));
    auto action = actions.find(request.text("action"));
    if (action == actions.end()) co_return fail("Ungültige Bot-Aktion");
    auto bot = CO_TRY(co_await find_bot(tab, request.text("botId"), BotStateMode::refresh));
    CO_TRY(co_await send_if_logged_in(tab, "musicbotplayeraction", player_action(bot, action->second)));
    co_return co_await refreshed(tab, request);
}

// Servers cannot jump to a position, only forward or back by a number of steps. So each jump waits until the
// server has done the one before.
Task<Json> seek(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto position = number_at(request.payload, "position");
    if (!position) co_return fail("Ungültige Position");
    // Held until the handler ends, thus also during the final refresh. The position must be read
    // after this line, or else two quick jumps would both count from the same old index.
    auto turn = co_await tab->of_login<BotCache>().seeks.take(tab->registry.runtime);
    auto state = CO_TRY(co_await load_bot_state(tab, request.text("botId"), BotStateMode::refresh));
    if (state.is_null()) co_return fail("failure.botGone");
    auto bot = bot_ref_from_json(state);
    // The distance is rounded to whole steps. From index 30, position 42.6 gives 13 steps forward,
    // and position 10 gives 20 steps back. Position 30.4 gives 0, so no command is sent.
    auto distance = std::round(*position - double(bot.replay_index));
    if (distance == 0) co_return state;
    auto params = player_action(bot, distance > 0 ? seek_forward : seek_backward);
    params.emplace_back("units", std::to_string(saturate<std::int64_t>(std::abs(distance))));
    CO_TRY(co_await send_if_logged_in(tab, "musicbotplayeraction", std::move(params)));
    co_return co_await refreshed(tab, request);
}

// Servers expect the volume as a factor, like "0.50".
std::string volume_factor(double percent) {
    // Adding 1000 keeps the leading zeros, and the first digit is then dropped: 5 becomes "1005"
    // and thus "0.05", 50 becomes "0.50", and the maximum of 200 becomes "2.00".
    auto hundredths = std::to_string(1000 + std::lround(clamp_finite(percent, 0., 200.)));
    return hundredths.substr(1, 1) + "." + hundredths.substr(2);
}

Task<Json> set_volume(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto percent = number_at(request.payload, "volume");
    if (!percent) co_return fail("Ungültige Lautstärke");
    auto bot = CO_TRY(co_await find_bot(tab, request.text("botId"), BotStateMode::refresh));
    // The volume is a property of the client, not an action of the player, hence "clientedit" with
    // the client id.
    CO_TRY(co_await send_if_logged_in(
        tab, "clientedit",
        {{"clid", std::to_string(bot.client_id)}, {"player_volume", volume_factor(*percent)}}));
    co_return co_await refreshed(tab, request);
}

Task<Json> select_track(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto track = lenient_integer_at(request.payload, "trackId").value_or(0);
    if (track < 1) co_return fail("Ungültiger Titel");
    auto state = CO_TRY(co_await load_bot_state(tab, request.text("botId"), BotStateMode::refresh));
    auto bot = bot_ref_from_json(state);
    if (bot.playlist_id < 1) co_return fail("failure.botPlaylistNone");
    CO_TRY(co_await send_if_logged_in(
        tab, "playlistsongsetcurrent",
        {{"playlist_id", std::to_string(bot.playlist_id)}, {"song_id", std::to_string(track)}}));
    // Sent only after the server has accepted the song, so a refused choice does not start the one
    // that was current before.
    CO_TRY(co_await send_if_logged_in(tab, "musicbotplayeraction", player_action(bot, play)));
    co_return co_await refreshed(tab, request);
}

// The mode is a template parameter, so that each variant takes the same two arguments as the other
// handlers and fits into the table below.
template <BotStateMode mode>
Task<Json> state(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await state_of(tab, request, mode);
}

// Answers the outdated request "bot:on-state-changed", which old pages may still send. It does nothing.
Task<Json> nothing(TabRegistry&, IpcRequest&) {
    co_return nullptr;
}

}  // namespace

// add_bots registers these pairs with the router. Three of them only read the state and differ in
// what they ask first: "connection:get-bot-info" asks nothing, "bot:refresh" asks for the player,
// and "connection:load-bot-info" also subscribes to later changes.
const BotRequests player_requests = {
    {"bot:create", create},
    {"bot:delete", remove},
    {"bot:rename", rename},
    {"bot:refresh", state<BotStateMode::refresh>},
    {"bot:player-action", act},
    {"bot:seek", seek},
    {"bot:set-volume", set_volume},
    {"bot:select-track", select_track},
    {"bot:on-state-changed", nothing},
    {"connection:get-bot-info", state<BotStateMode::cached>},
    {"connection:load-bot-info", state<BotStateMode::subscribe>},
};

}  // namespace kq
