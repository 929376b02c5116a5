#pragma once

#include <map>
#include <set>

#include "runtime/debouncer.h"
#include "runtime/single_flight.h"
#include "session/session.h"

namespace kq {

enum class Video { screen, camera };
constexpr const char* video_name(Video video) {
    return video == Video::screen ? "screen" : "camera";
}
constexpr std::int64_t video_number(Video video) {  // the server's number for this kind of video
    return video == Video::screen ? 1 : 0;
}
std::optional<Video> video_named(std::string_view name);

// A video that the user sends, with the data that the server has received about it.
struct OwnVideo {
    std::string name;         // of the screen, window or camera, as the user sees it
    bool is_desktop = false;  // a whole screen: others see everything that appears there
    std::int64_t ssrc = 0;
    std::int64_t bitrate = 0;      // accepted by the server
    std::int64_t max_bitrate = 0;  // requested by the page
    std::int64_t keyframe_interval = 0;
    std::int64_t audio_ssrc = 0;  // 0 = without sound
};

// The state of all videos on one connection. Get it with `tab.of_login<MediaState>()`.
struct MediaState {
    // The videos in the user's channel, as the server lists them. The key is the client id and the kind of
    // video (`video_number`). The value is the id of the broadcast.
    std::map<std::pair<std::int64_t, std::int64_t>, std::int64_t> broadcasts;
    // True if the server's last message was an entry of its list of videos. More entries may then follow.
    bool list_goes_on = false;
    Time last_entry;
    std::map<std::int64_t, std::int64_t> client_channels;
    bool has_begun = false;
    Scope line;  // a lifetime: it ends when the connection is lost or the login ends

    Debouncer list_debounce;  // waits for the last entry of the server's list of broadcasts
    // Debouncing: after several quick changes, pages get the lists of videos and viewers only once.
    Debouncer broadcast_debounce, viewer_debounce;
    std::set<std::string> own_streams;  // ids of the user's streams, as the server names them
    // The user's own streams whose viewers are unknown. Such a stream was missing from a list of the server,
    // so the program has deleted what it knew about the viewers.
    std::set<std::string> lost_streams;
    std::map<std::string, std::map<std::int64_t, std::string>> viewers;  // by stream: client id to nickname

    struct Own {
        std::optional<OwnVideo> running;
        // This number grows whenever the video begins or ends. A task remembers the number at its start. If
        // the number is different later, the task's video has ended. The task must then not change a newer
        // video.
        std::uint64_t generation = 0;
        void end() {
            running.reset();
            ++generation;
        }
    };
    Own own[2];
    Own& of(Video video) { return own[int(video)]; }

    // `owner` is the window whose page exchanges videos with the server. `watched` has the videos that this
    // page receives: for each the id of the broadcast, and the number of its kind (screen or camera).
    std::string owner;
    std::set<std::pair<std::int64_t, std::int64_t>> watched;

    std::map<std::string, std::int64_t> permission_ids;      // by permission name
    std::map<std::int64_t, std::int64_t> permission_values;  // by permission id
    bool asked_for_ids = false;
    // The highest bitrate in this channel. It is only used if the server has not sent the user's permission
    // "i_video_max_kbps".
    struct Limit {
        bool asked = false;
        std::optional<std::int64_t> kbps;
    } limit;
    std::uint64_t own_moves = 0;
    SingleFlight<> questions;  // single flight for requests of permissions and of the bitrate limit

    std::optional<std::int64_t> permission(const std::string& name) const;
    std::optional<std::int64_t> max_kbps() const;  // negative = unlimited
};

// The client's name as the tree shows it. If the names of two people look alike, the tree adds a mark to
// both.
std::string shown_name(const Tab& tab, std::int64_t client);
Json broadcast_list(Tab& tab);

// Handles a notification of the server. Call this for every notification, in order: the server's list of
// videos counts as complete when another notification arrives.
void follow_media_news(Tab& tab, const Command& news);
// Sends the list of broadcasts to the pages. `follow_media_news` does this for changes that the server
// reports. Call this function after any other change of the list.
void publish_broadcasts(Tab& tab);
// Tells the page that sends this video that the video has ended for everybody who watched it. If there is an
// `error`, the user sees it.
void tell_video_ended(Tab& tab, Video video, std::string_view reason, const Error& error = {});
// Call this when the connection is lost. It ends all videos that the user sends or watches. They do not start
// again by themselves.
void end_media(Tab& tab);

}  // namespace kq
