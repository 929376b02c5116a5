/*
 * Reads and changes playlist permissions through the connection of the current tab. Each request
 * exists in two forms, one that looks up the playlist of a bot and one that takes the playlist id
 * from the payload; both end in the same helpers, so the server commands are put together in one
 * place. A person passed to these helpers switches them from the commands for the whole playlist
 * to those for one person. Any failure on the way ends the handler through CO_TRY and becomes its
 * answer.
 */
#include <set>

#include "base/numbers.h"
#include "base/text.h"
#include "features/bots/bot_state.h"
#include "features/bots/requests.h"
#include "session/current_tab.h"
#include "session/properties.h"

// Playlists have permissions of their own, for everybody and for single people. A page names the playlist, or
// the bot that plays it.

namespace kq {
namespace {

using Person = std::optional<std::int64_t>;  // database id; none = everybody

// Starts the parameters of the commands below. Without a person there is no "cldbid", so the
// caller must choose the command that matches: a playlistclient… permission command with a person,
// a playlist… one without.
Parameters holder(std::int64_t playlist, Person person) {
    Parameters params{{"playlist_id", std::to_string(playlist)}};
    if (person) params.emplace_back("cldbid", std::to_string(*person));
    return params;
}

Task<Json> read_permissions(std::shared_ptr<Tab> tab, std::int64_t playlist, Person person = {}) {
    auto rows = CO_TRY(co_await ask_for_list(tab, person ? "playlistclientpermlist" : "playlistpermlist",
                                             holder(playlist, person)));
    Json values = Json::object();
    for (auto& row : rows) {
        // A row may carry its name as "permsid" or "permname" and its value as "permvalue" or
        // "value". The first of each pair is used whenever the row contains it, and a row whose
        // name comes out empty is left out.
        auto name = prop_text(row, row.contains("permsid") ? "permsid" : "permname");
        if (!name.empty())
            values.emplace(name, integer_of(row, row.contains("permvalue") ? "permvalue" : "value"));
    }
    co_return values;
}

// The people who have their own permissions for a playlist, each once, in the server's order.
Task<std::vector<std::int64_t>> people_with_permissions(std::shared_ptr<Tab> tab, std::int64_t playlist) {
    auto rows = CO_TRY(co_await ask_for_list(tab, "playlistclientlist", holder(playlist, {})));
    std::vector<std::int64_t> people;
    // Only remembers which ids have come before, while the vector keeps the order: rows with 7, 3,
    // 7 and 0 give 7, 3.
    std::set<std::int64_t> seen;
    for (auto& row : rows)
        if (auto id = integer_of(row, "cldbid"); id > 0 && seen.insert(id).second) people.push_back(id);
    co_return people;
}

Task<Json> set_playlist_permission(std::shared_ptr<Tab> tab, std::int64_t playlist, const Json& payload) {
    auto permission = text_at(payload, "permission");
    if (permission.empty()) co_return fail("Berechtigung fehlt");
    // Without this id the change applies to the whole playlist.
    auto person = lenient_integer_at(payload, "clientDatabaseId");
    auto value = member(payload, "value");  // without a value the permission is removed
    auto params = holder(playlist, person);
    params.emplace_back("permsid", permission);
    if (value) {
        // A value that is present but not a number, such as the text "75", is sent as 0; it does
        // not turn the request into a removal.
        auto number = value->is_number() ? saturate<std::int32_t>(value->get<double>()) : 0;
        params.emplace_back("permvalue", std::to_string(number));
        params.emplace_back("permskip", "0");
        params.emplace_back("permnegated", "0");
    }
    // Person and value choose one of four commands: with both it is "playlistclientaddperm", with
    // neither "playlistdelperm".
    auto command = std::string(person ? "playlistclient" : "playlist") + (value ? "addperm" : "delperm");
    CO_TRY(co_await send_if_logged_in(tab, std::move(command), std::move(params)));
    co_return nullptr;
}

// Accepts a database id written in digits, which needs no question to the server, or else a unique
// id, which the server translates.
Task<std::int64_t> database_id_of(std::shared_ptr<Tab> tab, std::string client) {
    constexpr auto unknown = "failure.databaseIdMissing";
    if (std::ranges::all_of(client, [](char c) { return c >= '0' && c <= '9'; })) {
        auto id = parse_integer(client);
        if (!id) co_return fail(unknown);
        co_return *id;
    }
    auto rows = CO_TRY(co_await ask_for_list(tab, "clientgetdbidfromuid", {{"cluid", client}}));
    // 0 stands for "not found", so an empty answer and a row without a usable id end in the same
    // failure.
    auto id = rows.empty() ? 0 : integer_of(rows.front(), "cldbid");
    if (id < 1) co_return fail(unknown);
    co_return id;
}

Task<Json> permissions_of_bot(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto id = request.text("botId");
    auto bot = CO_TRY(co_await find_bot_with_playlist(tab, id, BotStateMode::subscribe));
    Json answer{{"botId", id}, {"general", CO_TRY(co_await read_permissions(tab, bot.playlist_id))}};
    if (auto client = trimmed_text_at(request.payload, "client"); !client.empty()) {
        auto person = CO_TRY(co_await database_id_of(tab, client));
        // The page may have named the person by unique id, so it gets the database id back;
        // set_playlist_permission expects that number as "clientDatabaseId".
        answer["clientDatabaseId"] = person;
        answer["clientPermissions"] = CO_TRY(co_await read_permissions(tab, bot.playlist_id, person));
    }
    co_return answer;
}

Task<Json> permissions_of_playlist(TabRegistry& tabs, IpcRequest& request) {
    auto playlist = CO_TRY(playlist_id_of_payload(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    Json answer{{"general", CO_TRY(co_await read_permissions(tab, playlist))}};
    // Takes only a database id, unlike permissions_of_bot, and "client" is in the answer only if
    // the request names a person.
    if (auto person = lenient_integer_at(request.payload, "clientDatabaseId"))
        answer["client"] = CO_TRY(co_await read_permissions(tab, playlist, person));
    co_return answer;
}

Task<Json> set_for_bot(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto bot = CO_TRY(co_await find_bot_with_playlist(tab, request.text("botId"), BotStateMode::subscribe));
    // The whole payload goes along, because the permission, the person and the value are read from
    // it there. Both set requests thus share these fields and differ only in how they name the
    // playlist.
    co_return co_await set_playlist_permission(tab, bot.playlist_id, request.payload);
}

Task<Json> set_for_playlist(TabRegistry& tabs, IpcRequest& request) {
    auto playlist = CO_TRY(playlist_id_of_payload(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await set_playlist_permission(tab, playlist, request.payload);
}

Task<Json> people_of_bot(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    auto bot = CO_TRY(co_await find_bot_with_playlist(tab, text_or_member(request.payload, "botId"),
                                                      BotStateMode::subscribe));
    auto people = CO_TRY(co_await people_with_permissions(tab, bot.playlist_id));
    // Sorted by id here, whereas people_of_playlist keeps the server's order: 9, 4 becomes 4, 9
    // for the bot's request only.
    std::ranges::sort(people);
    co_return people;
}

Task<Json> people_of_playlist(TabRegistry& tabs, IpcRequest& request) {
    auto playlist = CO_TRY(playlist_id_of_payload(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return CO_TRY(co_await people_with_permissions(tab, playlist));
}

}  // namespace

const BotRequests playlist_permission_requests = {
    {"bot:get-permissions", permissions_of_bot},
    {"bot:set-permission", set_for_bot},
    {"bot:list-permission-clients", people_of_bot},
    {"bot:playlist-permissions", permissions_of_playlist},
    {"bot:playlist-set-permission", set_for_playlist},
    {"bot:playlist-permission-clients", people_of_playlist},
};

}  // namespace kq
