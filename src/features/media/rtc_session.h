#pragma once

#include "features/media/media_state.h"
#include "session/registry.h"

namespace kq {

// Pages send and watch videos by themselves (WebRTC), in one session for each connection to a server. One
// window at a time has the session; the program carries its messages to the server.

namespace failure {
constexpr std::string_view other_window_has_session = "rtc-not-owner",
                           broadcast_gone = "video-broadcast-gone";
}

// A page, and how long it exists.
struct RtcPage {
    std::string window;
    Scope scope;
};

// Gives the session to the page, unless another window has it. When the page has gone, the server is told
// that it neither sends nor watches any more.
Result<> claim_rtc_session(Tab& tab, const RtcPage& page, const std::string& operation);

// These functions return nothing. Without a tab `describe_rtc_session` and `join_broadcast` fail, the others
// do nothing.
Task<> describe_rtc_session(std::shared_ptr<Tab> tab, RtcPage page, std::string mode, std::string sdp);
Task<> send_rtc_candidate(std::shared_ptr<Tab> tab, RtcPage page, Json payload);
Task<> reset_rtc_session(std::shared_ptr<Tab> tab, RtcPage page);

struct BroadcastRef {
    std::int64_t id = 0, type = 0;
};
Result<BroadcastRef> broadcast_in(const Json& payload);
Task<> join_broadcast(std::shared_ptr<Tab> tab, RtcPage page, BroadcastRef broadcast);
Task<> leave_broadcast(std::shared_ptr<Tab> tab, RtcPage page, BroadcastRef broadcast);

}  // namespace kq
