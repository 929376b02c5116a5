#pragma once

#include "features/media/media_state.h"
#include "session/registry.h"

namespace kq {

// Pages send and watch videos by themselves, in one session for each connection. One window at a time has it;
// the program carries what it says to the server.

namespace failure {
constexpr std::string_view other_window_has_session = "rtc-not-owner",
                           broadcast_gone = "video-broadcast-gone";
}

// A page, and the time that it is there.
struct RtcPage {
    std::string window;
    Scope scope;
};

// The page takes the session unless another window has it. When it goes, the server learns that it neither
// sends nor watches any more.
Result<> claim_rtc_session(Tab& tab, const RtcPage& page, const std::string& operation);

// These answer nothing, and where a tab may be missing they then do nothing.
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
