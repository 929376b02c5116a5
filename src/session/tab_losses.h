#pragma once

#include <cstdint>

namespace kq {

// What the user loses when a tab closes. Each feature keeps its part up to date in `Tab::of<TabLosses>()`.
struct TabLosses {
    std::int64_t unread = 0;  // private messages
    bool has_draft = false;   // the user has begun a message
    int files = 0;            // transfers that run or wait for their turn
    bool any() const { return unread > 0 || has_draft || files > 0; }
};

}  // namespace kq
