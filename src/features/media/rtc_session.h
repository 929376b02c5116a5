#pragma once

#include "features/media/media_state.h"
#include "session/registry.h"

namespace kq {

// Pages send and receive videos by WebRTC. Each connection to a server has one WebRTC session, and only one
// window at a time may use it. The program passes the session's messages between that window's page and the
// server.

namespace failure {
constexpr std::string_view other_window_has_session = "rtc-not-owner",
                           broadcast_gone = "video-broadcast-gone";
}

// A page that uses the WebRTC session: the label of its window, and a scope that ends when the page closes.
struct RtcPage {
    std::string window;
    Scope scope;
};

// Gives the WebRTC session to the page, unless another window has it. When the page closes, the server is
// told that the page no longer sends or watches videos.
Result<> claim_rtc_session(Tab& tab, const RtcPage& page, const std::string& operation);

// Functions for the page that has the WebRTC session. They return only errors, no values. If the tab is not
// connected to a server, `describe_rtc_session` and `join_broadcast` fail, and the others do nothing.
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
