#include <QRegularExpression>
#include <cctype>
#include <limits>
#include <set>

#include "base/moment.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/admin/requests.h"
#include "features/people/same_person.h"
#include "session/current_tab.h"
#include "session/event_log.h"
#include "session/properties.h"
#include "session/refusals.h"

namespace kq {
namespace {

Json ban_record(const PropertyMap& row) {
    auto id = first_integer(row, {"banid", "ban_id"}, -1);
    if (id < 0) return nullptr;
    Json record{{"banId", id},
                {"reason", first_line(row, {"reason", "banreason"})},
                {"durationSeconds", first_integer(row, {"duration", "time"})}};
    for (auto key : {"name", "uid", "ip", "hwid"}) put(record, key, first_text(row, {key}));
    put(record, "invokerName", first_line(row, {"invokername"}));
    put(record, "invokerUid", first_text(row, {"invokeruid"}));
    put(record, "created", first_integer(row, {"created"}));
    return record;
}

Json trigger_record(const PropertyMap& row) {
    return {{"nickname", first_line(row, {"client_nickname"})},
            {"uniqueId", first_text(row, {"client_unique_identifier"})},
            {"hardwareId", first_text(row, {"client_hardware_identifier"})},
            {"ip", first_text(row, {"connection_client_ip"})},
            {"timestamp", first_integer(row, {"timestamp"})}};
}

std::string duration(const IpcRequest& request) {
    return std::to_string(
        std::max(lenient_integer_at(request.payload, "durationSeconds").value_or(0), std::int64_t(0)));
}

// The duration and the reason of a ban.
Parameters ban_terms(const IpcRequest& request) {
    Parameters params{{"time", duration(request)}};
    if (auto reason = trimmed_text_at(request.payload, "reason"); !reason.empty())
        params.emplace_back("banreason", reason);
    return params;
}

Parameters with(Parameters terms, const char* key, const std::string& value) {
    terms.emplace(terms.begin(), key, value);
    return terms;
}

Result<Parameters> new_ban(const IpcRequest& request) {
    Parameters params;
    for (auto key : {"name", "uid", "ip", "hwid"})
        if (auto value = trimmed_text_at(request.payload, key); !value.empty())
            params.emplace_back(key, value);
    if (params.empty()) return fail("Ban benötigt Name, Unique ID, IP oder Hardware-ID");
    if (auto reason = trimmed_text_at(request.payload, "reason"); !reason.empty())
        params.emplace_back("banreason", reason);
    params.emplace_back("time", duration(request));
    return params;
}

Task<> add(std::shared_ptr<Tab> tab, Parameters ban) {
    CO_TRY(co_await send_if_logged_in(tab, "banadd", std::move(ban)));
    log_event(*tab, lookup_translation("log.banAdded"), "info");
    co_return Result<>();
}

Task<> remove(std::shared_ptr<Tab> tab, std::int64_t id) {
    auto number = std::to_string(id);
    CO_TRY(co_await send_if_logged_in(tab, "bandel", {{"banid", number}}));
    log_event(*tab, lookup_translation("log.banRemoved", {{"id", number}}), "info");
    co_return Result<>();
}

Task<Json> list_bans(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_records(tab, "banlist"));
    std::set<std::int64_t> seen;
    std::erase_if(
        rows, [&](auto& row) { return !seen.insert(first_integer(row, {"banid", "ban_id"}, -1)).second; });
    co_return records_of(rows, ban_record);
}

Task<Json> add_ban(TabRegistry& tabs, IpcRequest& request) {
    auto ban = CO_TRY(new_ban(request));
    auto tab = CO_TRY(connected_tab(tabs, request));
    CO_TRY(co_await add(tab, std::move(ban)));
    co_return nullptr;
}

Task<Json> delete_ban(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_number(request, "banId", 0));
    auto tab = CO_TRY(connected_tab(tabs, request));
    CO_TRY(co_await remove(tab, id));
    co_return nullptr;
}

Task<std::set<std::int64_t>> ban_ids(std::shared_ptr<Tab> tab) {
    std::set<std::int64_t> ids;
    for (auto& row : CO_TRY(co_await ask_for_records(tab, "banlist")))
        ids.insert(first_integer(row, {"banid", "ban_id"}, -1));
    co_return ids;
}

// Servers cannot change a ban. So this adds a new ban before it deletes the old one: otherwise the person
// could come back in between.
Task<Json> edit_ban(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_number(request, "banId", 0));
    auto ban = CO_TRY(new_ban(request));
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto before = CO_TRY(co_await ban_ids(tab));
    // If the old ban no longer exists, somebody has lifted it in the meantime. Then this request fails,
    // because the person must not be banned again.
    if (!before.contains(id)) co_return fail("failure.banGone", refusal::nothing_there);
    CO_TRY(co_await add(tab, std::move(ban)));
    auto after = CO_TRY(co_await ban_ids(tab));
    // If the new ban is like the old one, some servers update the old ban instead of adding a new one. Then
    // there is no ban to delete.
    bool is_new = !std::ranges::includes(before, after);
    if (is_new && after.contains(id)) CO_TRY(co_await remove(tab, id));
    co_return nullptr;
}

Task<Json> list_triggers(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_number(request, "banId", 0));
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto offset = lenient_integer_at(request.payload, "offset").value_or(0);
    auto limit = lenient_integer_at(request.payload, "limit").value_or(100);
    auto rows = CO_TRY(co_await ask_for_list(
        tab, "bantriggerlist",
        {{"banid", std::to_string(id)},
         {"offset", std::to_string(std::max(offset, std::int64_t(0)))},
         {"limit", std::to_string(std::clamp(limit, std::int64_t(1), std::int64_t(500)))}}));
    co_return records_of(rows, trigger_record);
}

// Returns the value of the first property in `names` that is not blank.
std::string told(const PropertyMap& row, Names names) {
    for (auto name : names)
        if (auto text = first_text(row, {name}); !trim(text).empty()) return std::string(trim(text));
    return "";
}

constexpr Names hardware_names{"client_hwid", "client_hardware_id", "hwid"};

Task<std::string> hardware_id(std::shared_ptr<Tab> tab, PropertyMap client) {
    auto id = told(client, hardware_names);
    auto unique_id = told(client, {"client_unique_identifier"});
    if (!id.empty() || unique_id.empty()) co_return id;
    // Some servers tell the hardware id only in their client database.
    auto rows = co_await ask_for_records(tab, "clientdbfind", {{"pattern", unique_id}}, {"uid", "details"});
    for (auto& row : rows.value_or(Rows()))
        if (first_text(row, {"client_unique_identifier"}, unique_id) == unique_id)
            if (id = told(row, hardware_names); !id.empty()) break;
    co_return id;
}

// A regular expression that matches only this name.
std::string exact_pattern(std::string_view name) {
    std::string pattern = "^";
    for (char c : name) {
        if (std::string_view("\\^$.|?*+()[]{}").contains(c)) pattern += '\\';
        pattern += c;
    }
    return pattern + "$";
}

// Finds the people on the server whose names match a ban's regular expression. The expression may come from
// other people, and some expressions would take years to check a single name. So the search has a limit.
Task<Json> test_pattern(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    std::vector<std::pair<std::int64_t, QString>> people;
    for (const auto& client : tab->session.clients)
        people.emplace_back(client.id,
                            QString::fromStdString(prop_text(client.properties, "client_nickname")));
    co_return co_await tabs.runtime.on_pool([&]() -> Json {
        constexpr auto limits = "(*LIMIT_MATCH=5000)(*NO_JIT)";
        QRegularExpression pattern(
            limits + QString::fromStdString(request.text("pattern")),
            QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
        if (!pattern.isValid()) return {{"verdict", "invalid"}};
        Json hit = Json::array();
        for (auto& [id, name] : people) {
            auto match = pattern.match(name);
            if (!match.isValid()) return {{"verdict", "endless"}};
            if (match.hasMatch()) hit.push_back(id);
        }
        return {{"verdict", "usable"}, {"clientIds", std::move(hit)}};
    });
}

struct BanKind {
    const char* name;
    std::string value;  // "" = unknown
};

// Returns what the user wants to ban in addition to the person's identity: the IP address, the hardware id or
// the name.
Task<std::vector<BanKind>> find_kinds(std::shared_ptr<Tab> tab, Json payload, PropertyMap client) {
    std::vector<BanKind> kinds;
    if (flag_at(payload, "banIp", true))
        kinds.emplace_back("ip", told(client, {"connection_client_ip", "client_ip"}));
    if (flag_at(payload, "banHwid", true))
        kinds.emplace_back("hwid", CO_TRY(co_await hardware_id(tab, client)));
    if (flag_at(payload, "banName")) {
        auto nickname = told(client, {"client_nickname"});
        kinds.emplace_back("name", nickname.empty() ? "" : exact_pattern(nickname));
    }
    co_return kinds;
}

constexpr auto for_ever = std::numeric_limits<std::int64_t>::max();

// Whether this address, hardware id or name is already banned for at least `wanted` more seconds.
Task<bool> is_banned(std::shared_ptr<Tab> tab, BanKind by, std::int64_t wanted) {
    // A tolerance in seconds: an equal ban that was added a moment ago already has a little less time left.
    constexpr std::int64_t moment = 60;
    auto now = unix_milliseconds() / 1000;
    for (auto& ban : CO_TRY(co_await ask_for_list(tab, "banlist"))) {
        auto duration = first_integer(ban, {"duration", "time"});
        auto left = duration > 0 ? first_integer(ban, {"created"}, now) + duration - now : for_ever;
        if (first_text(ban, {by.name}) == by.value && left >= wanted - moment) co_return true;
    }
    co_return false;
}

// Adds a ban. If the server refuses because such a ban exists, this succeeds as well, unless the existing ban
// ends sooner.
Task<> ban_by(std::shared_ptr<Tab> tab, BanKind by, Parameters terms) {
    auto time = prop_i64({terms.begin(), terms.end()}, "time");
    auto added = co_await send_if_logged_in(tab, "banadd", with(std::move(terms), by.name, by.value));
    if (added) co_return Result<>();
    bool is_done = refusal_kind(added.error()) == refusal::exists &&
                   (co_await is_banned(tab, by, time > 0 ? time : for_ever)).value_or(false);
    if (!is_done) co_return std::unexpected(added.error());
    co_return Result<>();
}

void log_ban(Tab& tab, const std::string& clid, const std::string& nickname, const Json& banned) {
    std::string kinds;
    for (auto& kind : banned) kinds += (kinds.empty() ? "" : ", ") + kind.get<std::string>();
    for (char& c : kinds) c = char(std::toupper(c));
    auto name = nickname.empty() ? "Client " + clid
                                 : lookup_translation("log.quoted", {{"name", quoted_in_log(nickname)}});
    log_event(tab,
              lookup_translation(banned.empty() ? "log.removedUnbanned" : "log.banned",
                                 {{"name", name}, {"kinds", kinds}}),
              "info");
}

Task<Json> ban_client(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_number(request, "clientId"));
    bool by_uid = flag_at(request.payload, "banUid", true);
    if (!by_uid && !flag_at(request.payload, "banIp", true) && !flag_at(request.payload, "banHwid", true) &&
        !flag_at(request.payload, "banName"))
        co_return fail("Bitte mindestens eine Bann-Art wählen");
    auto tab = CO_TRY(connected_tab(tabs, request));
    const auto clid = std::to_string(id), meant = request.text("uniqueId");
    CO_TRY(co_await expect_person(tab, id, meant));
    auto rows = CO_TRY(co_await ask_for_records(tab, "clientinfo", {{"clid", clid}}));
    auto found =
        std::ranges::find_if(rows, [&](auto& row) { return first_text(row, {"clid"}, clid) == clid; });
    const PropertyMap client = found == rows.end() ? PropertyMap() : *found;
    const auto kinds = CO_TRY(co_await find_kinds(tab, request.payload, client));

    CO_TRY(co_await expect_person(tab, id, meant));

    const auto terms = ban_terms(request);
    Json banned = Json::array(), missing = Json::array();
    // Ban or kick the person first, and ban their address only if that has succeeded. The server refuses the
    // ban or kick if the user has too little power over the person. But it does not check this for the ban of
    // an address, so a user could otherwise ban the address of an administrator.
    if (by_uid) {
        CO_TRY(co_await send_if_logged_in(tab, "banclient", with(terms, "clid", clid)));
        banned.push_back("uid");
    } else {
        Parameters kick{{"clid", clid}, {"reasonid", std::to_string(Reason::kicked)}};
        if (auto reason = trimmed_text_at(request.payload, "reason"); !reason.empty())
            kick.emplace_back("reasonmsg", reason);
        CO_TRY(co_await send_if_logged_in(tab, "clientkick", std::move(kick)));
    }
    // If the server refuses one of these bans, the others are still added. By now the person was removed from
    // the server, so the user could not repeat the request.
    std::string refused;
    Error reason;
    for (auto& by : kinds) {
        auto& [kind, value] = by;
        if (value.empty()) {
            missing.push_back(kind);
            continue;
        }
        if (auto done = co_await ban_by(tab, by, terms); !done) {
            refused += (refused.empty() ? "" : ", ") + std::string(kind);
            reason = done.error();
            if (!reason.server_code) break;  // the server does not answer
        } else {
            banned.push_back(kind);
        }
    }
    log_ban(*tab, clid, told(client, {"client_nickname"}), banned);
    if (!refused.empty())
        co_return std::unexpected(
            reworded(reason, "failure.banPart", {{"kind", refused}, {"reason", reason}}));
    co_return Json{{"banned", banned}, {"missing", missing}};
}

}  // namespace

const AdminRequests ban_requests = {
    {"connection:list-bans", list_bans},
    {"connection:add-ban", add_ban},
    {"connection:edit-ban", edit_ban},
    {"connection:delete-ban", delete_ban},
    {"connection:list-ban-triggers", list_triggers},
    {"connection:ban-client", ban_client},
    {"connection:test-ban-pattern", test_pattern},
};

}  // namespace kq
