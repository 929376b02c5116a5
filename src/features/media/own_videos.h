#pragma once

#include "features/media/rtc_session.h"
#include "session/registry.h"

namespace kq {

// Tells the server about a screen or camera that a page sends, with the highest bitrate that is allowed in
// the channel. If the page sends a "ssrc" of 0, the video has ended. Answers "ok", "ssrc" and the "bitrate"
// in bits per second.
Task<Json> start_video(std::shared_ptr<Tab> tab, RtcPage page, Video video, Json payload);
// Changes the highest bitrate of a running video, and also its name and "isDesktop" if the payload has them.
// `tab` may be null.
Task<Json> configure_video(std::shared_ptr<Tab> tab, Video video, Json payload);

// Call this after the user has changed the channel. Their screen and camera stay on, and this announces both
// in the new channel.
void announce_videos_again(std::shared_ptr<Tab> tab);

// Ends the user's videos, and tells the server if there is a connection.
Task<> stop_videos(std::shared_ptr<Tab> tab, std::vector<Video> videos);

// Returns the user's permissions for videos: {"screen", "camera", "maxKbps"}. If the server does not tell a
// permission, it counts as granted.
Task<Json> video_permissions(std::shared_ptr<Tab> tab);  // `tab` may be null

// Returns the bitrate for a video, in bits per second: the wanted one, but not above the limit. The limit is
// in kbit/s, and a negative limit means unlimited.
std::int64_t choose_bitrate(std::int64_t wanted, std::optional<std::int64_t> max_kbps);

}  // namespace kq
