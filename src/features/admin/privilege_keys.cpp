#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/admin/requests.h"
#include "session/current_tab.h"
#include "session/event_log.h"
#include "session/refusals.h"

namespace kq {
namespace {

// when a page requests the list of privilege keys, the server is asked for the actions of at most this many
// new keys
constexpr int most_looked_up = 50;
// when a page requests the list of privilege keys, at most this many known keys are checked for changes
constexpr int most_renewed = 5;
constexpr std::chrono::minutes longest_known{5};

// A cache of each privilege key's actions, by the key's text. Pages read the list of keys again and again,
// and the server shuts out clients that send many requests each time. Other people may change a key, so each
// reading also requests the actions of a few known keys again.
struct KnownKeys {
    struct Key {
        Json actions;
        Time told;
    };
    std::map<std::string, Key> keys;
};

Json key_record(const PropertyMap& row) {
    auto token = first_text(row, {"token"});
    if (trim(token).empty()) return nullptr;
    Json record{{"token", trim(token)},
                {"type", first_integer(row, {"token_type", "tokentype"})},
                {"groupId", first_integer(row, {"token_id1", "tokenid1"})},
                {"channelId", first_integer(row, {"token_id2", "tokenid2"})},
                {"description", first_text(row, {"token_description", "tokendescription"})}};
    if (auto id = first_integer(row, {"token_id", "tokenid"}, -1); id >= 0) record["tokenId"] = id;
    put(record, "created", first_integer(row, {"token_created", "tokencreated"}));
    return record;
}

Json action_record(const PropertyMap& row) {
    auto id = first_integer(row, {"action_id"});
    if (id < 1) return nullptr;
    return {{"actionId", id},
            {"type", first_integer(row, {"action_type"})},
            {"id1", first_integer(row, {"action_id1"})},
            {"id2", first_integer(row, {"action_id2"})},
            {"text", first_text(row, {"action_text"})}};
}

Task<Json> actions_of(std::shared_ptr<Tab> tab, std::string token) {
    auto rows = CO_TRY(co_await ask_for_records(tab, "tokenactionlist", {{"token", token}}));
    auto actions = records_of(rows, action_record);
    tab->of_login<KnownKeys>().keys[token] = {actions, tab->registry.runtime.now()};
    co_return actions;
}

// On newer servers, a privilege key has a list of actions. Pages show only one group for each key. So this
// function finds the first action that gives a group.
void explain(Json& key, const Json& actions) {
    constexpr int server_group = 1, channel_group = 3;
    for (auto& action : actions) {
        if (action["id1"] <= 0 || (action["type"] != server_group && action["type"] != channel_group))
            continue;
        key["groupId"] = action["id1"];
        if (action["type"] == channel_group) {
            key["type"] = 1;
            key["channelId"] = action["id2"];
        }
        return;
    }
}

Task<Json> list_keys(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto keys = records_of(CO_TRY(co_await ask_for_records(tab, "tokenlist")), key_record);
    int looked_up = 0, renewed = 0;
    for (auto& key : keys) {
        if (key["groupId"] > 0) continue;
        std::string token = key["token"];
        auto known = [&]() -> const KnownKeys::Key* {
            auto& all = tab->of_login<KnownKeys>().keys;
            auto found = all.find(token);
            return found == all.end() ? nullptr : &found->second;
        };
        auto before = known();
        bool is_old = before && before->told + longest_known < tabs.runtime.now();
        if (before ? is_old && renewed++ < most_renewed : looked_up++ < most_looked_up)
            (void)co_await actions_of(tab, token);
        if (auto now = known()) explain(key, now->actions);
    }
    co_return keys;
}

Task<Json> create_key(TabRegistry& tabs, IpcRequest& request) {
    auto type = lenient_integer_at(request.payload, "type").value_or(0);
    if (type != 0 && type != 1) co_return fail("Ungültiger Wert: type");
    auto group = CO_TRY(required_number(request, "groupId"));
    auto channel = type ? lenient_integer_at(request.payload, "channelId").value_or(0) : 0;
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = CO_TRY(
        co_await send_if_logged_in(tab, "tokenadd",
                                   {{"tokentype", std::to_string(type)},
                                    {"tokenid1", std::to_string(group)},
                                    {"tokenid2", std::to_string(std::max(channel, std::int64_t(0)))},
                                    {"tokendescription", trimmed_text_at(request.payload, "description")}}));
    auto token = rows.empty() ? "" : first_text(rows.front(), {"token"});
    if (trim(token).empty()) co_return fail("failure.privilegeKeyNone");
    log_event(*tab, lookup_translation("log.privilegeKeyCreated"), "info");
    co_return Json{{"token", trim(token)}};
}

// Sends a change of a privilege key to the server, and adds a line to the event log.
Task<Json> change_key(TabRegistry& tabs, IpcRequest& request, std::string command, Parameters params,
                      const char* log_key) {
    CO_TRY(required_text(request, "token"));
    auto tab = CO_TRY(connected_tab(tabs, request));
    CO_TRY(co_await send_if_logged_in(tab, std::move(command), std::move(params)));
    log_event(*tab, lookup_translation(log_key), "info");
    co_return nullptr;
}

Task<Json> edit_key(TabRegistry& tabs, IpcRequest& request) {
    Parameters params{{"token", request.text("token")}};
    if (auto description = optional_text_at(request.payload, "description"))
        params.emplace_back("token_description", *description);
    if (auto ids = member(request.payload, "deleteActionIds"); ids && ids->is_array())
        for (auto& id : *ids)
            if (id.is_number() && id > 0) {
                params.emplace_back("|", "");
                auto number = id.is_number_integer() ? id.get<std::int64_t>()
                                                     : saturate<std::int64_t>(std::floor(id.get<double>()));
                params.emplace_back("action_id", std::to_string(number));
            }
    if (auto tab = find_current_tab(tabs, request))
        tab->of_login<KnownKeys>().keys.erase(request.text("token"));
    return change_key(tabs, request, "tokenedit", std::move(params), "log.privilegeKeyEdited");
}

Task<Json> delete_key(TabRegistry& tabs, IpcRequest& request) {
    return change_key(tabs, request, "tokendelete", {{"token", request.text("token")}},
                      "log.privilegeKeyDeleted");
}

Task<Json> use_key(TabRegistry& tabs, IpcRequest& request) {
    auto used = co_await change_key(tabs, request, "tokenuse", {{"token", request.text("token")}},
                                    "log.privilegeKeyUsed");
    if (!used && refusal_kind(used.error()) == refusal::privilege_key)
        used.error() = {.text = "privilege-key-invalid",
                        .server_code = used.error().server_code,
                        .kind = refusal::privilege_key};
    co_return used;
}

Task<Json> list_actions(TabRegistry& tabs, IpcRequest& request) {
    auto token = CO_TRY(required_text(request, "token"));
    auto tab = CO_TRY(connected_tab(tabs, request));
    co_return co_await actions_of(tab, token);
}

}  // namespace

const AdminRequests privilege_key_requests = {
    {"connection:list-privilege-keys", list_keys}, {"connection:create-privilege-key", create_key},
    {"connection:edit-privilege-key", edit_key},   {"connection:delete-privilege-key", delete_key},
    {"connection:use-privilege-key", use_key},     {"connection:get-privilege-key-actions", list_actions},
};

}  // namespace kq
