/*
 * Follows the server's notifications about video and keeps for each tab who shares a video, who
 * watches the user's own streams, which channel each client is in and which permissions apply.
 * follow_media_news receives every notification, sets up the state at the first one after a
 * connection, and passes it to the function for its name. These functions change MediaState and
 * then ask for a publication, which is delayed so that many changes make one event. Messages for
 * the page's WebRTC session are mostly relayed unchanged, within size limits. end_media clears the
 * lists of videos and viewers when the connection is gone.
 */
#include "features/media/media_state.h"

#include "base/clean_text.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "features/media/own_videos.h"
#include "features/media/watch_together.h"
#include "session/properties.h"
#include "session/publication.h"

namespace kq {
namespace {

// Limits against malicious servers. Honest servers stay below them.
constexpr std::size_t most_broadcasts = 500, most_entries = 5000, most_viewers = 20'000, longest_name = 100;
constexpr std::size_t most_media_lines = 100, most_lines_of_media = 500, longest_media_line = 4000;
constexpr std::size_t longest_news = 1 << 20;  // the longest notifications contain a session description
// pages get lists at most this often, because lists can be long
constexpr milliseconds pause_between_lists{100};
// Counts from the last entry: with entries at 0 and 150 ms, the list is complete at 350 ms if
// nothing follows.
constexpr milliseconds pause_in_list{200};  // the longest wait for the next entry of a list
constexpr seconds longest_list{2};          // from the first entry of a list to the last

// Gives no value both when the key is missing and when its text is not an integer, so callers
// choose one fallback for both.
std::optional<std::int64_t> number(const Command& news, const std::string& key) {
    auto found = news.params.find(key);
    return found == news.params.end() ? std::nullopt : parse_integer(trim(found->second));
}

// Reads a client number, which has 16 bits. Returns 0 if it is missing or not valid.
std::int64_t client_in(const Command& news, const std::string& key) {
    auto client = number(news, key).value_or(0);
    return client >= 1 && client <= 0xffff ? client : 0;
}

// Returns all people who watch any of the user's streams.
Json own_viewers(const MediaState& media) {
    // Keyed by client, so someone who watches both the screen and the camera is listed once.
    std::map<std::int64_t, std::string> names;
    for (auto& stream : media.own_streams)
        if (auto watching = media.viewers.find(stream); watching != media.viewers.end())
            names.insert(watching->second.begin(), watching->second.end());
    Json list = Json::array();
    for (auto& [client, name] : names) list.push_back({{"clientId", client}, {"nickname", name}});
    return list;
}

// Returns how many people watch this video of the user. Returns null if the number is unknown: the server has
// not yet said which stream belongs to the video, or a list from the server did not contain the stream.
Json count_viewers(Tab& tab, Video video) {
    auto& media = tab.of_login<MediaState>();
    auto own = media.broadcasts.find({tab.session.own_clid, video_number(video)});
    auto stream = own == media.broadcasts.end() ? "" : std::to_string(own->second);
    if (!media.own_streams.contains(stream) || media.lost_streams.contains(stream)) return nullptr;
    auto watching = media.viewers.find(stream);
    // A known stream without an entry has 0 viewers, because viewer_changed removes an entry when
    // its last viewer leaves.
    return watching == media.viewers.end() ? 0 : watching->second.size();
}

// Debounced: changes that follow each other quickly are published together.
void publish(Tab& tab, const Debouncer& publications, void (*now)(Tab& tab)) {
    publications.act(
        tab.registry.runtime, [kept = tab.shared_from_this(), now] { now(*kept); },
        publications.last() + pause_between_lists);
}

void publish_viewers(Tab& tab) {
    publish(tab, tab.of_login<MediaState>().viewer_debounce, [](Tab& kept) {
        emit_tab_event(kept, "connection:on-own-stream-viewers-changed",
                       {{"viewers", own_viewers(kept.of_login<MediaState>())},
                        {"screen", count_viewers(kept, Video::screen)},
                        {"camera", count_viewers(kept, Video::camera)}});
    });
}

// Drops the viewers of streams that are no longer among the user's own broadcasts. If such a
// stream was assigned to the user, it is remembered as lost: its viewers are forgotten, so if it
// appears in a later list, count_viewers must answer null and not 0. A stream that had no viewers
// is not marked, because nothing was forgotten.
void forget_ended_streams(Tab& tab) {
    auto& media = tab.of_login<MediaState>();
    std::set<std::string> ours;
    for (auto& [key, broadcast] : media.broadcasts)
        if (key.first == tab.session.own_clid) ours.insert(std::to_string(broadcast));
    std::erase_if(media.viewers, [&](auto& stream) {
        if (ours.contains(stream.first)) return false;
        if (media.own_streams.contains(stream.first)) media.lost_streams.insert(stream.first);
        return true;
    });
    publish_viewers(tab);
}

// Sends the server's list of videos to the pages when it is complete. The server does not mark the last
// entry, so the list counts as complete after a pause or after another notification. Until then pages keep
// the previous list: in half a list some videos would seem to have ended.
Task<> publish_whole_list(std::shared_ptr<Tab> tab) {
    auto& runtime = tab->registry.runtime;
    // The upper limit is needed because each entry moves the end of the pause: a server that sends
    // one every 100 ms would otherwise keep the pages waiting without end.
    auto latest = runtime.now() + longest_list;
    for (;;) {
        // Fetched again in each round, so that no reference to the state is held across the wait.
        auto& media = tab->of_login<MediaState>();
        auto end = std::min(media.last_entry + pause_in_list, latest);
        // Another notification clears list_goes_on, but that is noticed only when the current
        // sleep is over.
        if (!media.list_goes_on || runtime.now() >= end) break;
        co_await runtime.sleep_until(end);
    }
    publish_broadcasts(*tab);
    forget_ended_streams(*tab);
    co_return Result<>();
}

// Takes one entry of the server's list. `goes_on` says whether the previous notification was an
// entry, too. If not, a new list begins and the old one is cleared, even when this entry itself
// turns out not to be valid. One client can have one video of each type, and a second entry for
// the same type replaces the id.
void broadcast_listed(Tab& tab, MediaState& media, const Command& news, bool goes_on) {
    if (!goes_on) media.broadcasts.clear();
    auto client = client_in(news, "sclid"), type = number(news, "bt").value_or(-1);
    auto id = number(news, "bid");
    // The id may come under either key, and "bid" is preferred.
    if (!id) id = number(news, "streamid");
    if (client && (type == 0 || type == 1) && id.value_or(0) >= 1 &&
        media.broadcasts.size() < most_broadcasts)
        media.broadcasts[{client, type}] = *id;

    auto& runtime = tab.registry.runtime;
    // Set for invalid entries as well, since they also show that the list is still arriving.
    media.last_entry = runtime.now();
    media.list_debounce.act(runtime, [kept = tab.shared_from_this()] { return publish_whole_list(kept); });
}

void viewer_changed(Tab& tab, MediaState& media, const Command& news) {
    std::string stream(trim(prop_text(news.params, "streamid")));
    auto client = client_in(news, "clid");
    if (stream.empty() || stream.size() > longest_name || client < 1) return;
    if (news.name == "notifystreamjoined") {
        // The number of streams is limited as well as the number of viewers. A stream that is
        // already known can still get viewers when the first limit is reached.
        if (!media.viewers.contains(stream) && media.viewers.size() >= most_broadcasts) return;
        std::size_t viewers = 0;
        for (auto& [id, people] : media.viewers) viewers += people.size();
        if (viewers >= most_viewers) return;
        auto& watching = media.viewers[stream];
        auto name =
            first_characters(clean_property("clname", prop_text(news.params, "clname")), longest_name);
        // The number stands in only when the server sent no name at all. A name that is empty
        // after cleaning stays empty.
        watching[client] = news.params.contains("clname") ? name : "Client " + std::to_string(client);
    } else if (auto found = media.viewers.find(stream); found != media.viewers.end()) {
        found->second.erase(client);
        if (found->second.empty()) media.viewers.erase(found);
    }
    publish_viewers(tab);
}

// Returns how many were removed, so that callers publish only if something changed.
std::size_t forget_broadcasts_of(MediaState& media, std::int64_t client) {
    return std::erase_if(media.broadcasts, [&](auto& each) { return each.first.first == client; });
}

// Someone who changes the channel no longer counts as sharing, so that client's videos are
// forgotten. If the user moves, the whole list belongs to the old channel: it is cleared, a new
// one is requested, and running videos are announced again.
void client_moved(Tab& tab, MediaState& media, const Command& news) {
    auto client = client_in(news, "clid"), channel = number(news, "ctid").value_or(0);
    if (client < 1 || channel < 1) return;
    auto& known = media.client_channels[client];
    auto before = number(news, "cfid").value_or(0);
    // Without a valid "cfid" the remembered channel is used, and it must be read before it is
    // overwritten. If 5 is remembered, a move to 5 changes nothing, while a move to 8 does. For an
    // unknown client the remembered channel is 0, so each valid target counts as a move.
    if (before < 1) before = known;
    known = channel;
    if (before == channel) return;

    if (client != tab.session.own_clid) {
        if (forget_broadcasts_of(media, client)) publish_broadcasts(tab);
        return;
    }
    ++media.own_moves;
    // The limit applied to the old channel, so max_kbps() must not use it any longer.
    media.limit = {};
    if (!std::exchange(media.broadcasts, {}).empty()) publish_broadcasts(tab);
    send_command(tab, "requeststreaminfo");
    if (media.own[0].running || media.own[1].running) announce_videos_again(tab.shared_from_this());
}

void relay(Tab& tab, const char* event, const Command& news) {
    Json payload = Json::object();
    std::size_t bytes = 0;
    for (auto& [key, value] : news.params) {
        bytes += key.size() + value.size();
        // Keys and values are counted together, and nothing is sent if they exceed 1,048,576
        // bytes. A partial message would be of no use to the page.
        if (bytes > longest_news) return log_warning("[rtc] that is too long");
        payload[key] = value;
    }
    emit_tab_event(tab, event, std::move(payload));
}

// Whether the browser can read this session description. The browser compares the lines of a description with
// each other, so thousands of lines would block the page for minutes, or crash it.
bool is_readable(std::string_view description) {
    std::size_t parts = 0, lines = 0;  // the number of media sections, and of lines in the current section
    for (auto line : split(description, '\n')) {
        if (line.starts_with("m=")) {
            ++parts;
            lines = 0;
        }
        // The "m=" line is the first line of its section, so 499 more may follow it. Lines before
        // the first "m=" are counted as a section of their own, with the same limit of 500.
        if (parts > most_media_lines || ++lines > most_lines_of_media || line.size() > longest_media_line)
            return false;
    }
    return true;
}

void stream_assigned(Tab& tab, MediaState& media, const Command& news) {
    std::string stream(trim(prop_text(news.params, "streamid")));
    // The stream counts as the user's own only if the sender is valid and is this client. The
    // first test keeps a missing sender, read as 0, from matching. The notification is relayed in
    // either case.
    if (!stream.empty() && stream.size() <= longest_name && client_in(news, "sclid") &&
        client_in(news, "sclid") == tab.session.own_clid && media.own_streams.size() < most_entries) {
        media.own_streams.insert(stream);
        publish_viewers(tab);
    }
    relay(tab, "media:on-rtc-stream-assignment", news);
}

void permission_told(MediaState& media, const Command& news) {
    auto id = number(news, "permid").value_or(0);
    // The value may come under either of two keys. A permission without a readable value leaves
    // the earlier one in place.
    auto value = number(news, news.params.contains("permvalue") ? "permvalue" : "value");
    if (id >= 1 && value && media.permission_values.size() < most_entries)
        media.permission_values[id] = *value;
}

}  // namespace

std::optional<Video> video_named(std::string_view name) {
    for (auto video : {Video::screen, Video::camera})
        if (name == video_name(video)) return video;
    return {};
}

// Needs two steps, because the server reports values by number while the code asks by name. No
// value means that the name or its value is not known yet, which differs from a value of 0.
std::optional<std::int64_t> MediaState::permission(const std::string& name) const {
    auto id = permission_ids.find(name);
    if (id == permission_ids.end()) return {};
    auto value = permission_values.find(id->second);
    return value == permission_values.end() ? std::nullopt : std::optional(value->second);
}

std::optional<std::int64_t> MediaState::max_kbps() const {
    auto told = permission("i_video_max_kbps");
    // A permission that has been told takes precedence even if it is 0. The channel's limit is
    // used only if there is none.
    return told ? told : limit.kbps;
}

// Prefers the name in the tab's tree and falls back to the session's list of clients. The result
// is empty if neither knows the client, and broadcast_list then leaves out "nickname".
std::string shown_name(const Tab& tab, std::int64_t client) {
    if (auto node = tab.tree.client(client)) return text_at(node->at("meta"), "nickname");
    auto known = tab.session.clients.find(client);
    return known ? prop_text(*known, "client_nickname") : "";
}

Json broadcast_list(Tab& tab) {
    Json list = Json::array();
    for (auto& [key, id] : tab.of_login<MediaState>().broadcasts) {
        Json entry{{"clientId", key.first}, {"broadcastId", id}, {"type", key.second}};
        if (auto name = shown_name(tab, key.first); !name.empty()) entry["nickname"] = name;
        if (auto known = tab.session.clients.find(key.first))
            entry["uniqueId"] = prop_text(*known, "client_unique_identifier");
        list.push_back(std::move(entry));
    }
    return list;
}

void publish_broadcasts(Tab& tab) {
    publish(tab, tab.of_login<MediaState>().broadcast_debounce, [](Tab& kept) {
        std::set<std::int64_t> screens, cameras;
        for (auto& [key, id] : kept.of_login<MediaState>().broadcasts)
            (key.second == video_number(Video::screen) ? screens : cameras).insert(key.first);
        auto& session = kept.session;
        // The session state is published only if the set of people who share has changed. A new id
        // for the same person and type changes only the list, which is sent in any case.
        if (session.screen_live != screens || session.camera_live != cameras) {
            session.screen_live = std::move(screens);
            session.camera_live = std::move(cameras);
            publish_session_state(kept);
        }
        emit_tab_event(kept, "media:on-broadcasts", {{"broadcasts", broadcast_list(kept)}});
    });
}

void tell_video_ended(Tab& tab, Video video, std::string_view reason, const Error& error) {
    emit_tab_event(tab, "media:on-local-broadcast-ended",
                   {{"mode", video_name(video)},
                    {"reason", reason},
                    {"message", error.text},
                    {"words", words_json(error)}});
}

void end_media(Tab& tab) {
    auto& media = tab.of_login<MediaState>();
    // media.cpp calls this for each unconnected tab whenever the tabs change, so the flag makes
    // all calls after the first do nothing until a new connection has begun.
    if (!std::exchange(media.has_begun, false)) return;
    // Captures that start_capture has tied to this line end with it.
    media.line.end();
    media.owner.clear();
    media.watched.clear();
    for (auto video : {Video::screen, Video::camera}) {
        auto& own = media.of(video);
        // Read before own.end(), so that the page is told only about videos that were really
        // running.
        bool was_running = own.running.has_value();
        own.end();
        if (was_running) tell_video_ended(tab, video, "disconnected");
    }
    media.broadcasts.clear();
    media.own_streams.clear();
    media.lost_streams.clear();
    media.viewers.clear();
    // Published after everything is cleared, so that pages replace their old lists with empty
    // ones.
    publish_viewers(tab);
    publish_broadcasts(tab);
}

void follow_media_news(Tab& tab, const Command& news) {
    auto& media = tab.of_login<MediaState>();
    // The first notification while connected sets up the state. The channels of clients who are
    // already present are read here, since no later notification has to mention them, and
    // client_moved needs them for comparison.
    if (tab.session.is_connected() && !std::exchange(media.has_begun, true)) {
        for (auto& client : tab.session.clients)
            media.client_channels[client.id] = prop_int(client.properties, "cid");
        media.line.end_with(tab.login);
        send_command(tab, "requeststreaminfo");
    }
    // Done for each notification, whatever its name, because any other notification ends a list.
    // The old value tells broadcast_listed whether its entry begins a new one.
    bool goes_on = std::exchange(media.list_goes_on, news.name == "notifybroadcastvideo");

    auto& name = news.name;
    if (name == "notifybroadcastvideo") {
        broadcast_listed(tab, media, news, goes_on);
    } else if (name == "notifystreamjoined" || name == "notifystreamleft") {
        viewer_changed(tab, media, news);
    } else if (name == "notifyclientmoved") {
        client_moved(tab, media, news);
    } else if (name == "notifycliententerview") {
        auto client = client_in(news, "clid");
        auto channel = number(news, news.params.contains("ctid") ? "ctid" : "cid").value_or(0);
        if (client >= 1) media.client_channels[client] = channel;
    } else if (name == "notifyclientleftview") {
        auto client = client_in(news, "clid");
        // A client that is not valid is read as 0. That removes no video, because broadcast_listed
        // does not store clients below 1.
        media.client_channels.erase(client);
        if (forget_broadcasts_of(media, client)) publish_broadcasts(tab);
    } else if (name == "notifyrtcstreamstate") {
        relay(tab, "media:on-rtc-stream-state", news);
    } else if (name == "notifyrtcicecandidate") {
        relay(tab, "media:on-rtc-ice-candidate", news);
    } else if (name == "notifyrtcstreamassignment") {
        stream_assigned(tab, media, news);
    } else if (name == "notifyrtcsessiondescription") {
        auto description = prop_text(news.params, "sdp");
        log_info("[rtc] ← " + prop_text(news.params, "mode") + " SDP (" + std::to_string(description.size()) +
                 " bytes)");
        // Checked here and not in relay(), because the size limit there would still let through a
        // description with far too many short lines.
        if (is_readable(description))
            relay(tab, "media:on-rtc-description", news);
        else
            log_warning("[rtc] that is too long");
    } else if (name == "notifyclientneededpermissions") {
        permission_told(media, news);
    } else if (name == "notifyplugincmd") {
        receive_watch_together(tab, news);
    }
}

}  // namespace kq
