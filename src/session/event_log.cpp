/*
 * Turns session events into lines of the event log. Each `log_client_` function and
 * `log_channel_change` picks a translation key from the reason, the invoker and the channels,
 * fills it with quoted names, and hands the result to `log_event`, which sends it to the page.
 * People appear as links from `client_link`, while channel names and reasons go through
 * `quoted_in_log`, so that they cannot form links of their own. The session is only read, so names
 * and the user's own channel are those it holds at the moment of the call.
 */
#include "session/event_log.h"

#include <algorithm>
#include <array>

#include "base/clean_text.h"
#include "base/moment.h"
#include "base/text.h"
#include "base/translations.h"
#include "session/display_names.h"
#include "session/properties.h"

namespace kq {
namespace {

// Returns a channel's name in a safe form for the event log: the name cannot begin a link or change the
// writing direction of the text after it.
std::string channel_in_log(const Session& session, std::int64_t cid) {
    return quoted_in_log(channel_display_name(session, cid));
}

// The label depends on `own_cid` at the time of the call, so a line logged before and one logged
// after the user's own move can label the same channel differently.
std::string channel_log_label(const Session& session, std::int64_t cid) {
    return lookup_translation(cid == session.own_cid ? "log.ownChannelLabel" : "log.channelLabel",
                              {{"channel", channel_in_log(session, cid)}});
}

// Returns the reason for an event, for the end of its line in the event log: " (reason)", or "" if the
// notification contains none.
std::string reason_message(const PropertyMap& notification) {
    auto text = prop_text(notification, "reasonmsg");
    auto reason = trim(text);
    return reason.empty() ? "" : " (" + quoted_in_log(reason) + ")";
}

}  // namespace

void log_event(Tab& tab, const Words& line, std::string_view level) {
    auto now = unix_milliseconds();
    // The random part keeps the ids of events within the same millisecond apart.
    Json entry{{"id", "log-" + std::to_string(now) + "-" + random_uuid().substr(0, 5)},
               {"timestamp", now},
               {"text", limited_text(line.text)},
               {"level", level}};
    // The words go along only if `limited_text` left the length unchanged. Otherwise the entry
    // would hold a shortened text next to words that still describe the full one.
    if (!line.key.empty() && line.text.size() == entry["text"].get_ref<std::string&>().size())
        entry["words"] = words_json(line);
    emit_tab_event(tab, "connection:on-event-log", std::move(entry));
}

// Covers a client who is in view before and after the move. The name comes from the session alone,
// and the notification supplies just the reason and the invoker. Reasons outside the switch leave
// no line.
void log_client_moved(Tab& tab, std::int64_t clid, std::int64_t from_cid, std::int64_t to_cid,
                      const PropertyMap& notification) {
    const Session& session = tab.session;
    auto name = client_display_name_by_id(session, clid);
    auto from = channel_in_log(session, from_cid), to = channel_in_log(session, to_cid);
    auto invoker = invoker_display_name(notification), suffix = reason_message(notification);

    std::string key;
    bool own = clid == session.own_clid;
    auto reason = prop_i64(notification, "reasonid");
    switch (reason) {
        case Reason::by_himself:
            key = own ? "log.selfSwitched" : "log.clientSwitched";
            break;
        case Reason::moved:
            key = own ? "log.selfMoved" : "log.clientMoved";
            break;
        case Reason::kicked_from_channel:
            key = own ? "log.selfKickedChannel" : "log.clientKickedBetween";
            break;
        default:
            return;
    }
    // Another client moved by a named invoker gives "log.clientMovedBy"; without an invoker name
    // it stays "log.clientMoved". A client who switched by himself never gets the suffix.
    if (reason != Reason::by_himself && !invoker.empty()) key += "By";
    auto line = lookup_translation(
        key, {{"name", name}, {"from", from}, {"to", to}, {"invoker", invoker}, {"msgSuffix", suffix}});
    log_event(tab, line, reason == Reason::kicked_from_channel ? "warn" : "info");
    // The page gets this extra event only when someone else moved or kicked the user, not after
    // the user's own switch.
    if (own && reason != Reason::by_himself) emit_tab_event(tab, "connection:on-moved", {{"message", line}});
}

// Assembles the key from parts: a client moved by a named invoker out of channel 3 gives
// "log.clientAppearedMovedFrom". Here the name prefers the notification, so it works even if the
// session does not hold the client yet.
void log_client_entered(Tab& tab, std::int64_t clid, std::int64_t from_cid, std::int64_t to_cid,
                        const PropertyMap& notification) {
    const Session& session = tab.session;
    auto name = client_display_name(session, clid, notification);
    auto to = channel_log_label(session, to_cid);
    auto from = from_cid >= 1 ? channel_in_log(session, from_cid) : "";
    auto invoker = invoker_display_name(notification), suffix = reason_message(notification);

    std::string key = "log.clientAppeared";
    auto reason = prop_i64(notification, "reasonid");
    if (reason == Reason::moved && !invoker.empty())
        key += "Moved";
    else if (reason == Reason::kicked_from_channel && !invoker.empty())
        key += "Kicked";
    else if (from_cid == 0)
        key = "log.clientConnectedTo";
    // "From" cannot follow "log.clientConnectedTo", because that key is chosen only when
    // `from_cid` is 0.
    if (from_cid >= 1) key += "From";
    log_event(
        tab,
        lookup_translation(
            key, {{"name", name}, {"from", from}, {"to", to}, {"invoker", invoker}, {"msgSuffix", suffix}}),
        "info");
}

// The reason is an argument here, and is not read from the notification as in the functions above.
// It decides both the key and the level.
void log_client_left(Tab& tab, std::int64_t clid, std::int64_t from_cid, std::int64_t reason,
                     const PropertyMap& notification) {
    const Session& session = tab.session;
    auto label = [&](std::int64_t cid) { return cid < 1 ? "?" : channel_log_label(session, cid); };
    auto name = client_display_name(session, clid, notification);
    auto to_cid = prop_i64(notification, "ctid"), ban_time = prop_i64(notification, "bantime");
    auto invoker = invoker_display_name(notification), suffix = reason_message(notification);
    auto from = label(from_cid), to = label(to_cid), duration = format_duration_short(ban_time);

    std::string key, by = invoker.empty() ? "" : "By";
    switch (reason) {
        case Reason::by_himself:
        case Reason::moved:
            // Without a target channel there is nowhere to say the client went, so no line is
            // written.
            if (to_cid < 1) return;
            key = reason == Reason::moved && !invoker.empty() ? "log.clientDisappearedMoved"
                                                              : "log.clientDisappeared";
            break;
        case Reason::timed_out:
            key = "log.clientTimedOut";
            break;
        case Reason::kicked_from_channel:
            // This key gets the bare channel name, in place of the label that `from` holds for the
            // other cases.
            from = from_cid < 1 ? "?" : channel_in_log(session, from_cid);
            key = "log.clientKickedChannel" + by;
            break;
        case Reason::kicked:
            key = "log.clientKickedServer" + by;
            break;
        case Reason::banned:
            // A ban time below 1 means that no duration is shown. With 3600 seconds and a named
            // invoker, the key is "log.clientBannedForBy".
            key = (ban_time < 1 ? "log.clientBanned" : "log.clientBannedFor") + by;
            break;
        case Reason::left:
            key = "log.clientLeft";
            break;
        default:
            return;
    }
    bool is_removal =
        reason == Reason::kicked_from_channel || reason == Reason::kicked || reason == Reason::banned;
    log_event(tab,
              lookup_translation(key, {{"name", name},
                                       {"from", from},
                                       {"to", to},
                                       {"invoker", invoker},
                                       {"duration", duration},
                                       {"msgSuffix", suffix}}),
              is_removal ? "warn" : "info");
}

// The channel's name is passed in, so the line does not depend on the channel still being in the
// session. Other notification names are ignored.
void log_channel_change(Tab& tab, std::string_view name, const std::string& channel_name,
                        const PropertyMap& notification) {
    std::string key;
    if (name == "notifychannelshow") key = "log.channelAppeared";
    if (name == "notifychannelhide") key = "log.channelDisappeared";
    if (name == "notifychannelcreated") key = "log.channelCreated";
    if (name == "notifychanneldeleted") key = "log.channelDeleted";
    if (key.empty()) return;

    auto invoker = invoker_display_name(notification);
    auto invoker_id = prop_i64(notification, "invokerid");
    bool by_others = invoker_id >= 1 && invoker_id != tab.session.own_clid && !invoker.empty();
    // "ppeared" matches both "Appeared" and "Disappeared", so only created and deleted channels
    // name the invoker, and only if it is not the user.
    if (by_others && !key.ends_with("ppeared")) key += "By";
    auto channel = trim(channel_name).empty() ? "#" + std::to_string(prop_i64(notification, "cid"))
                                              : quoted_in_log(channel_name);
    log_event(tab, lookup_translation(key, {{"channel", channel}, {"invoker", invoker}}), "info");
}

// Each round handles one run of brackets and the text up to the next run. "Hi [[URL=x]" becomes
// "Hi URL=x]", while "[b]" stays as it is, because only brackets directly before "url" are
// dropped.
std::string quoted_in_log(std::string_view text) {
    auto clean = clean_line(text);
    std::string quoted;
    for (std::size_t at = 0; at < clean.size();) {
        // A "[" before "url" would begin a link, so remove it. If there are several, as in "[[url", remove
        // all of them: any that is left would begin the link.
        auto end = std::min(clean.find_first_not_of('[', at), clean.size());
        if (ascii_lower(clean.substr(end, 3)) != "url") quoted.append(clean, at, end - at);
        at = std::min(clean.find('[', end), clean.size());
        quoted.append(clean, end, at - end);
    }
    bool is_ascii = std::ranges::all_of(quoted, [](char c) { return c >= 0; });
    // These two characters open and close a Unicode isolate, so a right-to-left name cannot
    // reorder the rest of the line. Plain ASCII needs no marks.
    return is_ascii ? quoted : "\u2068" + quoted + "\u2069";
}

// Quotes the finished text and, recursively, each value, because `log_event` can send both to the
// page. The key stays unchanged.
Words quoted_words(Words words) {
    words.text = quoted_in_log(words.text);
    for (auto& [name, value] : words.values) value = quoted_words(std::move(value));
    return words;
}

// Splits the seconds from the largest unit down and skips units that do not occur: 3605 gives 1
// hour and 5 seconds, without minutes. Zero and negative input fit no unit and give 0 seconds.
std::string format_duration_short(std::int64_t seconds) {
    std::string text;
    auto add = [&](const char* unit, std::int64_t count) {
        text += (text.empty() ? "" : " ") + lookup_translation(unit, {{"count", std::to_string(count)}});
    };
    for (auto [length, unit] :
         {std::pair(86400, "log.days"), {3600, "log.hours"}, {60, "log.minutes"}, {1, "log.seconds"}}) {
        if (seconds >= length) add(unit, seconds / length);
        seconds %= length;
    }
    if (text.empty()) add("log.seconds", 0);
    return text;
}

}  // namespace kq
