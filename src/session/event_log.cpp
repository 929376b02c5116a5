#include "session/event_log.h"

#include <algorithm>
#include <array>

#include "base/moment.h"
#include "base/text.h"
#include "base/translations.h"

namespace kq {
namespace {

std::string channel_log_label(const Session& session, std::int64_t cid) {
    return lookup_translation(cid == session.own_cid ? "log.ownChannelLabel" : "log.channelLabel",
                              {{"channel", channel_display_name(session, cid)}});
}

// " (reason)" or nothing: the texts put it at their end.
std::string reason_message(const PropertyMap& notification) {
    auto text = prop_text(notification, "reasonmsg");
    auto reason = trim(text);
    return reason.empty() ? "" : " (" + std::string(reason) + ")";
}

}  // namespace

void log_event(Tab& tab, const std::string& text, std::string_view level) {
    auto now = unix_milliseconds();
    emit_tab_event(tab, "connection:on-event-log",
                   {{"id", "log-" + std::to_string(now) + "-" + random_uuid().substr(0, 5)},
                    {"timestamp", now},
                    {"text", limited_text(text)},
                    {"level", level}});
}

void log_client_moved(Tab& tab, std::int64_t clid, std::int64_t from_cid, std::int64_t to_cid,
                      const PropertyMap& notification) {
    const Session& session = tab.session;
    auto name = client_display_name_by_id(session, clid);
    auto from = channel_display_name(session, from_cid), to = channel_display_name(session, to_cid);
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
    if (reason != Reason::by_himself && !invoker.empty()) key += "By";
    log_event(
        tab,
        lookup_translation(
            key, {{"name", name}, {"from", from}, {"to", to}, {"invoker", invoker}, {"msgSuffix", suffix}}),
        reason == Reason::kicked_from_channel ? "warn" : "info");
}

void log_client_entered(Tab& tab, std::int64_t clid, std::int64_t from_cid, std::int64_t to_cid,
                        const PropertyMap& notification) {
    const Session& session = tab.session;
    auto name = client_display_name(session, clid, notification);
    auto to = channel_log_label(session, to_cid);
    auto from = from_cid >= 1 ? channel_display_name(session, from_cid) : "";
    auto invoker = invoker_display_name(notification), suffix = reason_message(notification);

    std::string key = "log.clientAppeared";
    auto reason = prop_i64(notification, "reasonid");
    if (reason == Reason::moved && !invoker.empty())
        key += "Moved";
    else if (reason == Reason::kicked_from_channel && !invoker.empty())
        key += "Kicked";
    else if (from_cid == 0)
        key = "log.clientConnectedTo";
    if (from_cid >= 1) key += "From";
    log_event(
        tab,
        lookup_translation(
            key, {{"name", name}, {"from", from}, {"to", to}, {"invoker", invoker}, {"msgSuffix", suffix}}),
        "info");
}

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
            if (to_cid < 1) return;
            key = reason == Reason::moved && !invoker.empty() ? "log.clientDisappearedMoved"
                                                              : "log.clientDisappeared";
            break;
        case Reason::timed_out:
            key = "log.clientTimedOut";
            break;
        case Reason::kicked_from_channel:
            from = from_cid < 1 ? "?" : channel_display_name(session, from_cid);
            key = "log.clientKickedChannel" + by;
            break;
        case Reason::kicked:
            key = "log.clientKickedServer" + by;
            break;
        case Reason::banned:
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
    if (by_others && !key.ends_with("ppeared")) key += "By";
    auto channel =
        trim(channel_name).empty() ? "#" + std::to_string(prop_i64(notification, "cid")) : channel_name;
    log_event(tab, lookup_translation(key, {{"channel", channel}, {"invoker", invoker}}), "info");
}

std::string client_link(std::int64_t clid, std::string_view nickname, std::string_view unique_id) {
    // Brackets would end the link early, or begin another one.
    auto without_brackets = [](std::string_view text) {
        std::string kept(text);
        std::erase_if(kept, [](char c) { return c == '[' || c == ']'; });
        return std::string(trim(kept));
    };
    auto label = without_brackets(nickname);
    if (label.empty()) label = "Client " + (clid >= 1 ? std::to_string(clid) : "?");
    return "[URL=client://" + std::to_string(std::max<std::int64_t>(clid, 0)) + "/" +
           without_brackets(unique_id) + "~" + percent_encode(label) + "]" + label + "[/URL]";
}

std::string client_display_name(const Session& session, std::int64_t clid, const PropertyMap& notification) {
    auto client = session.clients.find(clid);
    auto known = [&](const std::string& key) {
        auto said = prop_text(notification, key);
        return !said.empty() || !client ? said : prop_text(*client, key);
    };
    auto nickname = known("client_nickname");
    return client_link(clid, nickname.empty() ? "Client " + std::to_string(clid) : nickname,
                       known("client_unique_identifier"));
}

std::string client_display_name_by_id(const Session& session, std::int64_t clid) {
    return client_display_name(session, clid, {});
}

std::string invoker_display_name(const PropertyMap& notification) {
    auto name = prop_text(notification, "invokername");
    if (trim(name).empty()) return "";
    return client_link(prop_i64(notification, "invokerid"), name, prop_text(notification, "invokeruid"));
}

std::string channel_display_name(const Session& session, std::int64_t cid) {
    auto channel = session.channels.find(cid);
    auto name = channel ? prop_text(*channel, "channel_name") : "";
    return name.empty() ? "Channel " + std::to_string(cid) : name;
}

std::string format_duration_short(std::int64_t seconds) {
    std::string text;
    for (auto [length, letter] : {std::pair(86400, 'd'), {3600, 'h'}, {60, 'm'}, {1, 's'}}) {
        auto count = std::max<std::int64_t>(seconds, 0) / length;
        seconds %= length;
        if (count > 0) text += (text.empty() ? "" : " ") + std::to_string(count) + letter;
    }
    return text.empty() ? "0s" : text;
}

std::string strip_bbcode(std::string_view text) {
    static constexpr std::array<std::string_view, 23> tags = {
        "b",     "i",     "u",     "s",     "*",      "hr",      "tr",     "td",
        "th",    "url",   "img",   "size",  "left",   "code",    "list",   "font",
        "color", "right", "quote", "table", "center", "spoiler", "noparse"};
    std::string plain;
    for (std::size_t at = 0, close = 0;;) {
        auto open = text.find('[', at);
        if (open != text.npos && close <= open) close = text.find(']', open);
        if (open == text.npos || close == text.npos) return plain.append(text.substr(at));
        plain.append(text.substr(at, open - at));
        auto tag = text.substr(open + 1, close - open - 1);
        tag.remove_prefix(std::min(tag.find_first_not_of('/'), tag.size()));
        tag = tag.substr(0, 16);  // longer than any of them
        auto name = ascii_lower(tag.substr(0, tag.find_first_of("= ")));
        bool is_known = std::ranges::find(tags, name) != tags.end();
        if (!is_known) plain += '[';
        at = (is_known ? close : open) + 1;
    }
}

}  // namespace kq
