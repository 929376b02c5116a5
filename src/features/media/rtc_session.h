#pragma once

#include "features/media/media_state.h"
#include "session/registry.h"

namespace kq {

// Pages send and watch videos by themselves, in one session for each connection. One window at a time has it;
// the program carries what it says to the server.

// The window takes the session unless another one has it: "rtc-not-owner".
Result<> claim_rtc_session(Tab& tab, const std::string& window, const std::string& operation);

// These answer nothing, and where a tab may be missing they then do nothing.
Task<> describe_rtc_session(std::shared_ptr<Tab> tab, std::string window, std::string mode, std::string sdp);
Task<> send_rtc_candidate(std::shared_ptr<Tab> tab, std::string window, Json payload);
Task<> reset_rtc_session(std::shared_ptr<Tab> tab, std::string window);

struct BroadcastRef {
    std::int64_t id = 0, type = 0;
};
Result<BroadcastRef> broadcast_in(const Json& payload);
Task<> join_broadcast(std::shared_ptr<Tab> tab, std::string window, BroadcastRef broadcast);
Task<> leave_broadcast(std::shared_ptr<Tab> tab, std::string window, BroadcastRef broadcast);

// The window has gone, or its page: the server learns that it neither sends nor watches any more.
void release_rtc_sessions(TabRegistry& tabs, const std::string& window);

}  // namespace kq
