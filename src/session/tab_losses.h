#pragma once

#include <cstdint>

namespace kq {

// What the user would lose by closing a tab. Each feature updates its part in `Tab::of<TabLosses>()`.
struct TabLosses {
    std::int64_t unread = 0;  // number of private messages
    bool has_draft = false;   // the user has begun to write a message
    int files = 0;            // file transfers that are running or waiting
    bool any() const { return unread > 0 || has_draft || files > 0; }
};

}  // namespace kq
