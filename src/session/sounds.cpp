#include "session/sounds.h"

#include "base/numbers.h"
#include "base/text.h"
#include "session/properties.h"

namespace kq {
namespace {

struct Sounds {
    const Session& session;
    const PropertyMap& params;
    bool suppressed;

    // Returns a property of the notification as a number; -1 = missing or not a number.
    std::int64_t number(const std::string& key) const {
        auto found = params.find(key);
        return found == params.end() ? -1 : parse_integer(trim(found->second)).value_or(-1);
    }
    bool is_own_client() const { return session.own_clid > 0 && number("clid") == session.own_clid; }
    bool by_me() const { return session.own_clid > 0 && number("invokerid") == session.own_clid; }
    bool is_own_channel(std::int64_t cid) const { return session.own_cid > 0 && cid == session.own_cid; }
    std::int64_t channel_of_client() const {
        auto client = session.clients.find(number("clid"));
        return client ? prop_i64(*client, "cid") : -1;
    }

    std::string_view client_moved() const {
        auto by_reason = [reason = number("reasonid")](auto by_himself, auto moved,
                                                       auto kicked) -> const char* {
            if (reason == Reason::by_himself) return by_himself;
            if (reason == Reason::moved) return moved;
            return reason == Reason::kicked_from_channel ? kicked : "";
        };
        if (is_own_client()) return by_reason("channel.joined", "user.moved.self", "channel.kicked");
        if (is_own_channel(number("ctid")))
            return by_reason("user.joined", "user.joined.moved", "user.joined.kicked");
        if (is_own_channel(channel_of_client()))
            return by_reason("user.left", "user.left.moved", "user.left.kicked.channel");
        return "";
    }

    std::string_view client_left() const {
        if (number("clid") <= 0 || is_own_client()) return "";
        auto reason = number("reasonid");
        if (reason == Reason::banned && by_me()) return "user.banned";
        auto from = params.contains("cfid") ? number("cfid") : channel_of_client();
        if (!is_own_channel(from) || suppressed) return "";
        switch (reason) {
            case Reason::timed_out:
                return "user.left.timeout";
            case Reason::kicked_from_channel:
                return "user.left.kicked.channel";
            case Reason::kicked:
                return "user.left.kicked.server";
            case Reason::banned:
                return "user.left.banned";
            case Reason::left:
                return "user.left.disconnect";
            default:
                return "";
        }
    }

    std::string_view client_entered() const {
        if (number("clid") <= 0 || is_own_client() || suppressed) return "";
        if (!is_own_channel(number(params.contains("ctid") ? "ctid" : "cid"))) return "";
        auto reason = number("reasonid");
        if (reason == Reason::kicked_from_channel) return "user.joined.kicked";
        return reason == Reason::by_himself && number("cfid") <= 0 ? "user.joined.connect" : "";
    }

    std::string_view channel_edited() const {
        bool by_others = number("invokerid") > 0 && !by_me();
        return number("reasonid") == 10 && by_others && is_own_channel(number("cid")) && !suppressed
                   ? "channel.edited"
                   : "";
    }
};

}  // namespace

std::string_view sound_event_key(const Session& session, const Command& notification, bool suppressed) {
    const std::string& name = notification.name;
    Sounds sounds{session, notification.params, suppressed};
    if (name == "notifyclientmoved") return sounds.client_moved();
    if (name == "notifyclientleftview") return sounds.client_left();
    if (name == "notifycliententerview") return sounds.client_entered();
    if (name == "notifychanneledited") return sounds.channel_edited();
    if (name == "notifyserveredited") return sounds.by_me() ? "server.edited.self" : "server.edited";
    if (name == "notifychannelmoved") return sounds.by_me() ? "channel.moved" : "";
    if (name == "notifychannelcreated") return sounds.by_me() ? "channel.created" : "";
    if (name == "notifychanneldeleted") return sounds.by_me() ? "channel.deleted" : "";
    if (name == "notifyservergroupclientadded")
        return sounds.is_own_client() ? "group.server.assigned.self" : "";
    if (name == "notifyservergroupclientdeleted")
        return sounds.is_own_client() ? "group.server.revoked.self" : "";
    if (name == "notifyclientchannelgroupchanged")
        return sounds.is_own_client() ? "group.channel.changed.self" : "";
    return "";
}

}  // namespace kq
