#pragma once

#include <map>
#include <set>

#include "runtime/one_for_all.h"
#include "runtime/shared_answers.h"
#include "session/session.h"

namespace kq {

enum class Video { screen, camera };
constexpr const char* video_name(Video video) {
    return video == Video::screen ? "screen" : "camera";
}
constexpr std::int64_t video_number(Video video) {  // the server's
    return video == Video::screen ? 1 : 0;
}
std::optional<Video> video_named(std::string_view name);

// What we have told the server about a video of ours.
struct OwnVideo {
    std::string name;         // of the screen, window or camera, for the user
    bool is_desktop = false;  // a whole screen: others see whatever comes up there
    std::int64_t ssrc = 0;
    std::int64_t bitrate = 0;      // as the server has accepted it
    std::int64_t max_bitrate = 0;  // as the page has asked for it
    std::int64_t keyframe_interval = 0;
    std::int64_t audio_ssrc = 0;  // 0 = without sound
};

// Videos on one connection: Tab::of_login<MediaState>().
struct MediaState {
    // Those in our channel, as the server lists them: the ids by client and number of the kind.
    std::map<std::pair<std::int64_t, std::int64_t>, std::int64_t> broadcasts;
    bool list_goes_on = false;  // the last news was an entry of that list
    Time last_entry;
    std::map<std::int64_t, std::int64_t> client_channels;
    bool has_begun = false;
    Scope line;  // ends when the connection is lost, or with the login

    OneForAll lists;                          // of the broadcasts, entry by entry
    OneForAll broadcast_lists, viewer_lists;  // for the pages
    std::set<std::string> own_streams;        // as the server calls them
    std::set<std::string> lost_streams;       // those of them that a list did not have while somebody watched
    std::map<std::string, std::map<std::int64_t, std::string>> viewers;  // names by client, by stream

    struct Own {
        std::optional<OwnVideo> running;
        std::uint64_t turn = 0;  // another one whenever it begins or ends: older tasks then leave it alone
        void end() {
            running.reset();
            ++turn;
        }
    };
    Own own[2];
    Own& of(Video video) { return own[int(video)]; }

    // The window whose page exchanges media with the server, and the broadcasts that it watches: id and type.
    std::string owner;
    std::set<std::pair<std::int64_t, std::int64_t>> watched;

    std::map<std::string, std::int64_t> permission_ids;      // by name
    std::map<std::int64_t, std::int64_t> permission_values;  // by id
    bool asked_for_ids = false;
    // Of the channel, where the values above do not say it.
    struct Limit {
        bool asked = false;
        std::optional<std::int64_t> kbps;
    } limit;
    std::uint64_t own_moves = 0;
    SharedAnswers<> questions;  // about all of these

    std::optional<std::int64_t> permission(const std::string& name) const;
    std::optional<std::int64_t> max_kbps() const;  // negative = unlimited
};

// As the tree has it, which tells those who look alike apart.
std::string shown_name(const Tab& tab, std::int64_t client);
Json broadcast_list(Tab& tab);

// What the server says, in order; every notification comes by here.
void follow_media_news(Tab& tab, const Command& news);
// The list has changed by other means.
void publish_broadcasts(Tab& tab);
// The page that sends it learns that nobody sees it any more. The error is for the user.
void tell_video_ended(Tab& tab, Video video, std::string_view reason, const Error& error = {});
// The connection is lost: nothing is sent or seen any more, and nothing begins again by itself.
void end_media(Tab& tab);

}  // namespace kq
