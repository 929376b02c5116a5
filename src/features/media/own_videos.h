#pragma once

#include "features/media/rtc_session.h"
#include "session/registry.h"

namespace kq {

// Tells the server of a screen or camera that a page sends, within what is allowed there. Answers "ok",
// "ssrc" and the "bitrate" in bits per second. A "ssrc" of 0 tells that it has ended.
Task<Json> start_video(std::shared_ptr<Tab> tab, RtcPage page, Video video, Json payload);
Task<Json> configure_video(std::shared_ptr<Tab> tab, Video video, std::int64_t wanted_bitrate);  // or no tab

// A screen and a camera go along into the next channel: they are announced there again.
void announce_videos_again(std::shared_ptr<Tab> tab);

// Nobody sees them any more; the server is told when it is there.
Task<> stop_videos(std::shared_ptr<Tab> tab, std::vector<Video> videos);

// {"screen", "camera", "maxKbps"}. Without an answer of the server all is allowed.
Task<Json> video_permissions(std::shared_ptr<Tab> tab);  // or no tab

// In bits per second; the limit is in thousands of them, negative = none.
std::int64_t choose_bitrate(std::int64_t wanted, std::optional<std::int64_t> max_kbps);

}  // namespace kq
