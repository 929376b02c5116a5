/*
 * Translates between the pages' JSON, the commands for the server and the rows of its answers. On
 * the way out, `parse_permission_target` and the two readers check a request, and the builders
 * turn the result into a command. On the way back, rows are freed of duplicates and then collected
 * into sorted JSON. Both directions depend on `target_kinds` for the kinds of targets. Nothing
 * here keeps state between calls.
 */
#include "features/permissions/values.h"

#include <map>
#include <set>

#include "base/clean_text.h"
#include "base/numbers.h"
#include "base/text.h"
#include "features/permissions/name_order.h"

namespace kq {
namespace {

// A row's index is also its kind: `parse_permission_target` turns the index into a `Kind`, and the
// request builders use the `Kind` as an index. A new kind needs the same position in both.
struct TargetKind {
    const char* name;
    // The members of a request that identify the target, like "groupId". They are checked in this order.
    std::vector<const char*> keys;
    // The beginning of the commands for this kind of target: "servergroup" is the beginning of
    // "servergroupaddperm", "servergroupdelperm" and "servergrouppermlist".
    std::string command;
};

// The kinds of targets, in the order of `PermissionTarget::Kind`.
const TargetKind target_kinds[] = {
    {"server-group", {"groupId"}, "servergroup"},
    {"channel-group", {"groupId"}, "channelgroup"},
    {"channel", {"channelId"}, "channel"},
    {"client", {"clientDatabaseId"}, "client"},
    {"client-channel", {"clientDatabaseId", "channelId"}, "channelclient"},
};

Parameters target_params(const PermissionTarget& target) {
    auto id = std::to_string(target.id);
    switch (target.kind) {
        case PermissionTarget::server_group:
            return {{"sgid", id}};
        case PermissionTarget::channel_group:
            return {{"cgid", id}};
        case PermissionTarget::channel:
            return {{"cid", id}};
        case PermissionTarget::client:
            return {{"cldbid", id}};
        case PermissionTarget::client_channel:
            return {{"cid", std::to_string(target.channel_id)}, {"cldbid", id}};
    }
    // Reached only with a number outside the enumeration. A new kind therefore needs a case above.
    std::unreachable();
}

// The server treats the grant value as a permission of its own, whose name is the prefix followed
// by the normal name.
std::string permission_of(const PermissionChange& change) {
    return (change.grant ? std::string(grant_prefix) : "") + change.name;
}

// Reads "value", which may be a number, or a text with a number and nothing else.
std::optional<double> read_value(const Json& payload) {
    if (auto number = number_at(payload, "value")) return number;
    auto text = trimmed_text_at(payload, "value");
    std::string_view rest = text;
    // `std::from_chars` does not accept a leading plus, so "+5" is read as "5". "+-5" keeps its
    // plus and is refused.
    if (rest.starts_with('+') && !rest.starts_with("+-")) rest.remove_prefix(1);
    double value = 0;
    auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value);
    // `end` must be the end of the text, so "12abc" is no number here, unlike in `parse_wire_int`.
    if (rest.empty() || end != rest.data() + rest.size() || error == std::errc::invalid_argument) return {};
    return value;
}

bool is_one(const PropertyMap& row, const char* key) {
    auto found = row.find(key);
    return found != row.end() && found->second == "1";
}

std::string text_in(const PropertyMap& row, const char* key) {
    auto found = row.find(key);
    return found == row.end() ? std::string() : found->second;
}

}  // namespace

Result<std::int64_t> require_positive_int(const Json& payload, std::string_view key) {
    if (auto value = lenient_integer_at(payload, key); value && *value >= 1) return *value;
    return fail("Ungültiger Wert für " + std::string(key));
}

// Reads the digits at the start and ignores what follows: "-7" gives -7, "12abc" gives 12 and
// "abc" gives none.
std::optional<std::int64_t> parse_wire_int(std::string_view text) {
    text = trim(text);
    bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    auto digits = text.substr(0, text.find_first_not_of("0123456789"));
    if (digits.empty()) return {};
    // `digits` holds nothing but digits, so a failure can only mean a number that is too large. It
    // becomes the largest one, or its negative after a minus.
    auto value = parse_integer(digits).value_or(std::numeric_limits<std::int64_t>::max());
    return negative ? -value : value;
}

// The first key that exists wins, even if its text is empty. The pointer leads into `row` and is
// valid only as long as that entry exists.
const std::string* first_text(const PropertyMap& row, std::initializer_list<const char*> keys) {
    for (auto* key : keys)
        if (auto found = row.find(key); found != row.end()) return &found->second;
    return nullptr;
}

// If the first existing key holds no number, the result is none; later keys are not tried.
std::optional<std::int64_t> first_int(const PropertyMap& row, std::initializer_list<const char*> keys) {
    auto text = first_text(row, keys);
    return text ? parse_wire_int(*text) : std::nullopt;
}

std::int32_t wire_value(double value) {
    if (!std::isfinite(value)) return 0;
    // Wraps the number to 32 bits: 4294967295 becomes -1, and 4294967301 becomes 5. `fmod` comes
    // first because converting a double that does not fit into the integer type is undefined.
    return std::int32_t(std::uint32_t(std::int64_t(std::fmod(std::trunc(value), 0x1p32))));
}

Result<PermissionTarget> parse_permission_target(const Json& payload) {
    auto name = text_at(payload, "kind");
    auto kind = std::ranges::find(target_kinds, name, &TargetKind::name);
    if (kind == std::end(target_kinds)) return fail("Ungültiges Berechtigungsziel: " + name);
    PermissionTarget target{PermissionTarget::Kind(kind - target_kinds)};
    target.id = TRY(require_positive_int(payload, kind->keys[0]));
    // The first key always fills `id`, the second `channel_id`. So for "client-channel", `id` is
    // the person and not the channel.
    if (kind->keys.size() > 1) target.channel_id = TRY(require_positive_int(payload, kind->keys[1]));
    return target;
}

Result<PermissionChange> read_permission_removal(const Json& payload) {
    auto subject = member(payload, "subject");
    PermissionChange change{TRY(parse_permission_target(subject ? *subject : Json()))};
    change.name = text_at(payload, "name");
    if (change.name.empty()) return fail("Berechtigungsname fehlt");
    auto mode = text_at(payload, "mode");
    // There is no default mode, because a wrong guess would change the grant value in place of the
    // value, or the other way round.
    if (mode != "value" && mode != "grant") return fail("Ungültiger Berechtigungsmodus");
    change.grant = mode == "grant";
    return change;
}

Result<PermissionChange> read_permission_change(const Json& payload) {
    // A change needs everything that a removal needs, so the same checks run first and the value
    // and flags are added to their result.
    auto change = TRY(read_permission_removal(payload));
    auto value = read_value(payload);
    if (!value) return fail("Ungültiger Berechtigungswert");
    change.value = *value;
    change.negated = flag_at(payload, "negated");
    change.skip = flag_at(payload, "skip");
    return change;
}

Request permission_list_request(const PermissionTarget& target) {
    return {target_kinds[target.kind].command + "permlist", target_params(target), {"permsid"}, {}};
}

Request build_add_permission_request(const PermissionChange& change) {
    auto params = target_params(change.target);
    // A grant value has no flags, so both are sent as "0" whatever the page asked for.
    auto flag = [&](bool set) { return set && !change.grant ? "1" : "0"; };
    params.emplace_back("permsid", permission_of(change));
    params.emplace_back("permvalue", std::to_string(wire_value(change.value)));
    params.emplace_back("permnegated", flag(change.negated));
    params.emplace_back("permskip", flag(change.skip));
    return {target_kinds[change.target.kind].command + "addperm", std::move(params), {}, {}};
}

Request build_delete_permission_request(const PermissionChange& change) {
    auto params = target_params(change.target);
    params.emplace_back("permsid", permission_of(change));
    return {target_kinds[change.target.kind].command + "delperm", std::move(params), {}, {}};
}

// Keeps the first of several rows with the same identifying columns. Two rows with cldbid 5 and
// different nicknames count as duplicates.
std::vector<PropertyMap> dedupe_permission_rows(std::vector<PropertyMap> rows) {
    std::set<std::map<std::string, std::string>> seen;
    std::erase_if(rows, [&](const PropertyMap& row) {
        // Rows that mark the end of a group's permissions are kept even if they are alike.
        if (first_text(row, {"group_id_end", "groupidend"})) return false;
        std::map<std::string, std::string> key;
        for (auto* name : {"sgid", "cgid", "cldbid", "permid", "permsid", "permname"})
            if (auto found = row.find(name); found != row.end()) key.insert(*found);
        // A row without any of these columns is compared as a whole, so only exact copies of it
        // are dropped.
        if (key.empty()) key.insert(row.begin(), row.end());
        return !seen.insert(std::move(key)).second;
    });
    return rows;
}

Json build_permission_values(const std::vector<PropertyMap>& rows) {
    struct Entry {
        std::int64_t value = 0;
        bool is_set = false, negated = false, skip = false;
        std::optional<std::int64_t> granted;
    };
    std::map<std::string, Entry> entries;
    for (auto& row : rows) {
        auto name = first_text(row, {"permsid", "permname", "name"});
        if (!name || name->empty()) continue;
        auto value = first_int(row, {"permvalue", "value"}).value_or(0);
        // The value and the grant value arrive as separate rows and meet in one entry under the
        // name without the prefix. Their order does not matter, since each fills its own members.
        if (name->starts_with(grant_prefix)) {
            entries[name->substr(grant_prefix.size())].granted = value;
            continue;
        }
        auto& entry = entries[*name];
        entry.value = value;
        entry.is_set = true;
        entry.negated = is_one(row, "permnegated") || is_one(row, "negated");
        entry.skip = is_one(row, "permskip") || is_one(row, "skip");
    }
    std::vector<std::pair<NameKey, Json>> sorted;
    for (auto& [name, entry] : entries) {
        Json value{{"name", name}, {"value", entry.value}, {"negated", entry.negated}, {"skip", entry.skip}};
        if (entry.granted) value["granted"] = *entry.granted;
        // An entry made only from a grant row also has the value 0. "isSet" tells the pages that
        // this 0 was really sent.
        if (entry.granted && entry.is_set && entry.value == 0) value["isSet"] = true;
        sorted.emplace_back(name_key(name), std::move(value));
    }
    // The map sorts by bytes, while pages expect the order of `name_key`.
    std::ranges::sort(sorted, {}, &std::pair<NameKey, Json>::first);
    auto values = Json::array();
    for (auto& [key, value] : sorted) values.push_back(std::move(value));
    return values;
}

Json collect_group_members(const std::vector<PropertyMap>& rows) {
    auto members = Json::array();
    for (auto& row : rows) {
        auto id = first_int(row, {"cldbid"}).value_or(0);
        // Rows without a usable database id are skipped, because the members are identified by it.
        if (id < 1) continue;
        Json person{{"clientDatabaseId", id}};
        if (auto uid = text_in(row, "cluid"); !uid.empty()) person["uniqueId"] = uid;
        auto nickname = person_name(text_in(row, "client_nickname"));
        if (nickname.empty()) nickname = person_name(text_in(row, "name"));
        if (!nickname.empty()) person["nickname"] = nickname;
        members.push_back(std::move(person));
    }
    return members;
}

}  // namespace kq
