#pragma once

#include <cstdint>

namespace kq {

// What is lost when a tab closes. Each part is kept by whoever knows it, in `Tab::of<TabLosses>()`.
struct TabLosses {
    std::int64_t unread = 0;  // private messages
    bool has_draft = false;   // the user has begun a message
    int files = 0;            // on their way, and those that wait for their turn
    bool any() const { return unread > 0 || has_draft || files > 0; }
};

}  // namespace kq
