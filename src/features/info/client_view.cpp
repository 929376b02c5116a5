/*
 * Builds the JSON that describes one person, from the properties that the session holds for them.
 * Ids of the channel and the groups are resolved to names through the session's own lists, with
 * fallbacks where a list has no match. The helpers each turn one awkward property, such as badges,
 * ping or forum account, into something a page can show. The result has a fixed set of fields, to
 * which some more are added only if they have a value. Time and badge service come in as
 * parameters, so no state is kept here.
 */
#include "features/info/client_view.h"

#include "base/numbers.h"
#include "base/text.h"
#include "session/client_kind.h"
#include "session/node_ids.h"
#include "session/properties.h"
#include "session/publication.h"

namespace kq {
namespace {

constexpr const char* unknown = "Unbekannt";
constexpr std::size_t most_groups = 200, longest_group_name = 100,
                      most_badges = 100;  // a limit, because a server could send any number of badges

// Reads badges from a text like "…fnm=<id>:<name>:<kind of picture>,…".
Json read_badges(std::string_view text, const std::string& service) {
    Json badges = Json::array();
    // Text before the marker is skipped, and everything after it is read as badges. Without the
    // marker the list is empty.
    auto start = text.find("fnm=");
    if (start == text.npos) return badges;
    for (auto piece : split(text.substr(start + 4), ',')) {
        // Counts the badges accepted so far, so pieces that were skipped do not use up the limit.
        if (badges.size() == most_badges) break;
        auto parts = split(piece, ':');
        // Text that is not a number becomes 0 and is skipped like any id below 1.
        auto id = parse_integer(trim(parts[0])).value_or(0);
        if (id < 1) continue;
        auto number = std::to_string(id);
        std::string name(parts.size() > 1 ? parts[1] : "");
        replace_all(name, "_", " ");
        name = trim(name);
        auto kind = ascii_lower(parts.size() > 2 ? trim(parts[2]) : "");
        // Removes leading dots, so ".svg" becomes "svg". If there is nothing but dots, the search
        // returns `npos` and the whole text is erased; the kind then falls back to "png" below.
        kind.erase(0, kind.find_first_not_of('.'));
        if (kind == "jpeg") kind = "jpg";
        constexpr std::array kinds = {"jpg", "gif", "svg", "webp"};
        // The picture's address is put together from the parsed number and one of these kinds, so
        // no raw text from the server gets into it.
        if (!std::ranges::count(kinds, kind)) kind = "png";
        // Example: "12:Early_Bird:.JPEG" gives the id 12, the name "Early Bird" and a picture that
        // ends with "badge-12.jpg". Without a name it would be "Badge 12".
        badges.push_back({{"id", id},
                          {"name", name.empty() ? "Badge " + number : name},
                          {"imageUrl", service + "/uploads/badges/badge-" + number + "." + kind}});
    }
    return badges;
}

// Returns an empty text both for an unknown group and for one without a name; the callers choose
// what to show instead.
std::string group_name(const RecordList& groups, std::int64_t id) {
    auto group = groups.find(id);
    return group ? prop_text(*group, "name") : "";
}

std::vector<std::string> server_groups(const Session& session, const PropertyMap& client) {
    std::vector<std::string> names;
    for (auto id : server_groups_of(client) | std::views::take(most_groups)) {
        auto name = group_name(session.server_groups, parse_integer(id).value_or(0));
        // A group that the session cannot name is shown by its id, so the person's membership does
        // not vanish from the list.
        names.push_back(first_characters(name.empty() ? id : name, longest_group_name));
    }
    return names;
}

// Tries the session's list of groups first, then the name in the person's own properties, then the
// bare id. Only an id below 1 gives the text for unknown.
std::string channel_group(const Session& session, const PropertyMap& client) {
    auto id = integer_of(client, "client_channel_group_id");
    auto name = group_name(session.channel_groups, id);
    if (name.empty()) name = prop_text(client, "client_channel_group_name");
    return !name.empty() ? name : id < 1 ? unknown : std::to_string(id);
}

Json ping(const PropertyMap& client) {
    // -1 stands for a missing ping and becomes null, so that pages can tell it from a real ping of
    // 0.
    auto ping = number_of(client, client.contains("connection_ping") ? "connection_ping" : "client_ping", -1);
    if (ping < 0) return nullptr;
    // 0.045 becomes 45, while 0 and 1 stay as they are.
    if (ping > 0 && ping < 1) ping *= 1000;  // some servers send the ping in seconds, not in ms
    return saturate<std::int64_t>(std::round(ping));
}

std::string forum_account(const PropertyMap& client) {
    auto id = integer_of(client, "client_ostforo_id"), flags = integer_of(client, "client_ostforo_flags");
    if (id < 1) return "";
    auto name = prop_text(client, "client_ostforo_name");
    if (name.empty()) name = "Talvori Forum #" + std::to_string(id);
    // The flags are separate bits: 2 adds the first suffix, 4 the second, and 6 adds both.
    return name + (flags & 2 ? " (Stuff)" : "") + (flags & 4 ? " (Premium)" : "");
}

}  // namespace

Json client_view(const Session& session, std::int64_t clid, std::int64_t now,
                 const std::string& badge_service) {
    auto found = session.clients.find(clid);
    if (!found) return nullptr;
    const PropertyMap& client = *found;
    auto or_unknown = [](std::string text) { return text.empty() ? unknown : text; };
    auto channel = session.channels.find(integer_of(client, "cid"));
    auto last_connected = integer_of(client, "client_lastconnected");
    // A time of 0 or one in the future, as with a server clock that runs ahead, does not count.
    // This keeps the duration below from being negative.
    bool online = last_connected > 0 && last_connected <= now;

    Json view{{"id", client_node_id(clid)},
              {"nickname", prop_text(client, "client_nickname")},
              {"isOwnClient", clid == session.own_clid},
              {"channelName", channel ? prop_text(*channel, "channel_name") : unknown},
              {"ping", ping(client)},
              {"description", prop_text(client, "client_description")},
              {"talkRequest", prop_text(client, "client_talk_request") == "1"},
              {"talkRequestMessage", prop_text(client, "client_talk_request_msg")},
              {"country", or_unknown(prop_text(client, "client_country"))},
              {"version", or_unknown(prop_text(client, "client_version"))},
              {"onlineSince", online ? duration_text(now - last_connected) : unknown},
              {"badges", read_badges(prop_text(client, "client_badges"), badge_service)},
              {"serverGroups", server_groups(session, client)},
              {"channelGroup", channel_group(session, client)},
              {"isRecording", is_set(client, "client_is_recording")},
              {"activity", parse_activity_meta(prop_text(client, "client_meta_data"))}};

    // Some servers do not send the following properties. Add only those that the server has sent.
    if (auto id = integer_of(client, "client_database_id"); id > 0) view["databaseId"] = id;
    // Does not depend on `online`: a time in the future is still passed on here, while
    // `onlineSince` says unknown.
    if (last_connected > 0) view["lastConnectedAt"] = last_connected;
    if (auto account = forum_account(client); !account.empty()) view["forumAccount"] = account;
    // The first entry is written as `std::pair` because the compiler needs it to work out the type
    // of the list. A text of nothing but spaces counts as not sent.
    for (auto [key, property] : {std::pair("platform", "client_platform"),
                                 {"uniqueId", "client_unique_identifier"},
                                 {"avatarHash", "client_flag_avatar"}})
        if (auto text = prop_text(client, property); !trim(text).empty()) view[key] = trim(text);
    return view;
}

}  // namespace kq
