/*
 * Keeps three lists in the server's records ("bans", "temporary passwords" and "ban triggers") and
 * turns client commands into changes to them. `bans` and `passwords` first drop what has run out,
 * so code that reads those two lists should go through them. `check_bans` compares a visitor with
 * the bans and, on a match, writes a trigger that `ban_triggers` can later list by the ban's ID.
 * `temporary_passwords` hands out the passwords in hashed form.
 */
#include "server/entrance.h"

#include <QRegularExpression>

#include "protocol/identity.h"
#include "protocol/password.h"
#include "server/rights.h"

// Decides who may enter the server: bans and temporary passwords.

namespace kq {
namespace {

// These keys name both a criterion in a ban and a property of a visitor, so `add_ban` and `fits`
// loop over the same list.
constexpr const char* ban_kinds[] = {"name", "uid", "ip", "hwid"};

// `add_ban` also uses this to test a pattern, so it accepts a name exactly when `fits` can work
// with it.
QRegularExpression name_pattern(const std::string& text) {
    return QRegularExpression(
        QString::fromStdString(text),
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
}

// Returns the time when a ban ends; 0 = never.
std::int64_t end_of(const PropertyMap& ban) {
    // A ban created at 1000 with a duration of 60 ends at 1060. A duration of 0 must not be added,
    // or a permanent ban would end the moment it was created.
    auto duration = number_of(ban, "duration");
    return duration ? std::int64_t(number_of(ban, "created") + duration) : 0;
}

// Deletes bans that have ended, and returns all others.
std::vector<PropertyMap>& bans(TestServer& server) {
    auto& all = server.records.lists["bans"];
    // A ban whose end equals the current time is already over. The first test keeps permanent
    // bans, whose end of 0 would otherwise look long past.
    std::erase_if(all, [&](auto& ban) { return end_of(ban) && end_of(ban) <= server.wall_time(); });
    return all;
}

std::vector<PropertyMap>& passwords(TestServer& server) {
    auto& all = server.records.lists["temporary passwords"];
    std::erase_if(all, [&](auto& one) { return std::int64_t(number_of(one, "end")) <= server.wall_time(); });
    return all;
}

// One matching kind is enough, even if the ban names several.
bool fits(const PropertyMap& ban, const PropertyMap& visitor) {
    return std::ranges::any_of(ban_kinds, [&](std::string kind) {
        auto wanted = text_of(ban, kind), his = text_of(visitor, kind);
        // Without this, a ban without a name would match everybody, because an empty pattern
        // matches any text.
        if (wanted.empty()) return false;
        // A name pattern may match anywhere and ignores case: "bot" also hits "RoBot7". The other
        // kinds must be equal.
        return kind == "name" ? name_pattern(wanted).match(QString::fromStdString(his)).hasMatch()
                              : wanted == his;
    });
}

Refusal ban_list(CommandCall& call) {
    if (bans(call.server).empty()) return no_result;
    call.server.answer(call.client, "notifybanlist", bans(call.server));
    return ok;
}

Refusal add_ban(CommandCall& call, const PropertyMap& wanted) {
    PropertyMap ban{{"reason", text_of(wanted, "banreason")},
                    {"duration", std::to_string(number_of(wanted, "time"))}};
    for (auto kind : ban_kinds)
        if (auto value = text_of(wanted, kind); !value.empty()) ban[kind] = value;
    // A size of 2 means that the ban holds just its reason and duration, so it would match nobody.
    if (ban.size() == 2 || !name_pattern(text_of(ban, "name")).isValid()) return {1538, "invalid parameter"};
    auto longest = permission_of(call.server, call.client, "i_client_ban_max_bantime");
    auto time = std::int64_t(number_of(wanted, "time"));
    // With a limit of 3600, a time of 7200 is refused, and so is 0, which means a permanent ban. A
    // limit of 0 or less restricts nothing.
    if (longest > 0 && (!time || time > longest)) return missing(call.server, "i_client_ban_max_bantime");
    auto& all = bans(call.server);
    // The new ban has no ID, author or creation time yet, so these are removed from a copy of the
    // other ban before the comparison. Bans that differ in reason or duration are not duplicates.
    auto says_the_same = [&](PropertyMap other) {
        for (auto part : {"banid", "created", "invokername", "invokeruid"}) other.erase(part);
        return other == ban;
    };
    if (std::ranges::any_of(all, says_the_same)) return duplicate;
    auto author = call.server.author(call.client);
    // This comes after all checks, so a refused ban uses up no ID.
    ban["banid"] = std::to_string(++call.server.records.last_id);
    ban["invokername"] = author["name"];
    ban["invokeruid"] = author["uid"];
    ban["created"] = author["time"];
    all.push_back(std::move(ban));
    return ok;
}

// For their own ban, clients need either of the two permissions; for others, the general one. An
// unknown ID counts as not their own, so without the general permission the client gets that
// refusal instead of an empty result.
Refusal ban_delete(CommandCall& call) {
    auto id = text_of(call.params, "banid"), own = call.server.author(call.client)["uid"];
    auto same = [&](auto& row) { return text_of(row, "banid") == id; };
    bool is_own = std::ranges::any_of(
        bans(call.server), [&](auto& ban) { return same(ban) && text_of(ban, "invokeruid") == own; });
    if (!is_own || may(call, "b_client_ban_delete_own").id)
        if (auto refusal = may(call, "b_client_ban_delete"); refusal.id) return refusal;
    // Triggers are found by the ID of their ban, so they go together with it.
    std::erase_if(call.server.records.lists["ban triggers"], same);
    return std::erase_if(bans(call.server), same) ? ok : no_result;
}

Refusal ban_delete_all(CommandCall& call) {
    call.server.records.lists["ban triggers"].clear();
    bans(call.server).clear();
    return ok;
}

// Lists login attempts that a ban has stopped, the newest ones first.
Refusal ban_triggers(CommandCall& call) {
    auto skip = number_of(call.params, "offset"), limit = number_of(call.params, "limit");
    std::vector<PropertyMap> rows;
    for (auto& trigger : call.server.records.lists["ban triggers"])
        if (text_of(trigger, "banid") == text_of(call.params, "banid")) rows.insert(rows.begin(), trigger);
    // With five triggers, an offset of 1 and a limit of 2 leave the fourth and the third. An
    // offset past the end leaves no rows, and a limit of 0 means no limit.
    rows.erase(rows.begin(), rows.begin() + std::ptrdiff_t(std::min(skip, rows.size())));
    if (limit && rows.size() > limit) rows.resize(limit);
    if (rows.empty()) return no_result;
    call.server.answer(call.client, "notifybantriggerlist", rows);
    return ok;
}

Refusal ban_client(CommandCall& call) {
    auto id = ClientId(number_of(call.params, "clid"));
    auto banned = call.server.world.clients.find(id);
    if (banned == call.server.world.clients.end()) return no_client;
    if (auto refusal = may_against(call, "i_client_ban_power", id); refusal.id) return refusal;
    auto reason = text_of(call.params, "banreason"), time = text_of(call.params, "time");
    auto uid = text_of(banned->second.properties, "client_unique_identifier");
    // Going through `add_ban` applies the longest permitted ban time here too.
    auto added = add_ban(call, {{"uid", uid}, {"time", time}, {"banreason", reason}});
    // The server may already have a ban for this person. Then it adds no second one, but still disconnects
    // the client.
    if (added.id && added.id != duplicate.id) return added;
    call.server.leave(id, 6, reason, call.client, number_of(call.params, "time"));
    return ok;
}

Refusal password_list(CommandCall& call) {
    if (passwords(call.server).empty()) return no_result;
    call.server.answer(call.client, "notifyservertemppasswordlist", passwords(call.server));
    return ok;
}

Refusal password_add(CommandCall& call) {
    auto password = text_of(call.params, "pw");
    auto duration = number_of(call.params, "duration"), channel = number_of(call.params, "tcid");
    // With a duration of 0 the end would equal the start, and the next call of `passwords` would
    // delete the entry.
    if (hash_password(password).empty() || !duration) return {1538, "invalid parameter"};
    if (channel && !call.server.world.channels.contains(channel)) return no_channel;
    auto& all = passwords(call.server);
    // The clear text identifies an entry, also in `password_delete`, so it must be unique. Expired
    // entries are gone by now, so their text can be used again.
    if (std::ranges::any_of(all, [&](auto& other) { return text_of(other, "pw_clear") == password; }))
        return duplicate;
    auto author = call.server.author(call.client);
    all.push_back({{"pw_clear", password},
                   {"desc", text_of(call.params, "desc")},
                   {"uid", author["uid"]},
                   {"nickname", author["name"]},
                   {"start", author["time"]},
                   {"end", std::to_string(number_of(author, "time") + duration)},
                   {"tcid", std::to_string(channel)},
                   {"tcpw", text_of(call.params, "tcpw")}});
    return ok;
}

Refusal password_delete(CommandCall& call) {
    auto gone = std::erase_if(passwords(call.server), [&](auto& one) {
        return text_of(one, "pw_clear") == text_of(call.params, "pw");
    });
    return gone ? ok : no_result;
}

}  // namespace

Refusal check_bans(TestServer& server, const PropertyMap& visitor) {
    // The first ban that matches decides, so a refused attempt leaves one trigger even if several
    // bans fit.
    for (auto& ban : bans(server)) {
        if (!fits(ban, visitor)) continue;
        server.records.lists["ban triggers"].push_back(
            {{"banid", text_of(ban, "banid")},
             {"client_nickname", text_of(visitor, "name")},
             {"client_unique_identifier", text_of(visitor, "uid")},
             {"client_hardware_identifier", text_of(visitor, "hwid")},
             {"connection_client_ip", text_of(visitor, "ip")},
             {"timestamp", std::to_string(server.wall_time())}});
        // This has no meaning for a permanent ban; the client then gets the ban's reason instead.
        auto left = end_of(ban) - server.wall_time();
        return {3329, "connection failed, you are banned",
                end_of(ban) ? "ban expires in " + std::to_string(left) + " seconds" : text_of(ban, "reason")};
    }
    return ok;
}

std::vector<TemporaryPassword> temporary_passwords(TestServer& server) {
    std::vector<TemporaryPassword> valid;
    // The records hold the clear text, which `password_list` shows to clients, so the hashes are
    // computed anew on each call.
    for (auto& one : passwords(server))
        valid.emplace_back(hash_password(text_of(one, "pw_clear")), number_of(one, "tcid"),
                           hash_password(text_of(one, "tcpw")));
    return valid;
}

const Actions entrance_commands = {
    {"banadd", [](CommandCall& call) { return add_ban(call, call.params); }},
    {"banclient", ban_client},
    {"bandel", ban_delete},
    {"bandelall", ban_delete_all},
    {"banlist", ban_list},
    {"bantriggerlist", ban_triggers},
    {"servertemppasswordadd", password_add},
    {"servertemppassworddel", password_delete},
    {"servertemppasswordlist", password_list},
};

}  // namespace kq
