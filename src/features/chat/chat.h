#pragma once

#include <deque>
#include <map>
#include <set>

#include "ipc/router.h"
#include "session/look_alikes.h"
#include "session/session.h"

namespace kq {

// What a tab keeps of its conversations.
struct ChatState {
    std::deque<Json> messages;     // as the pages got them, the newest 10,000 and of those about 32 MiB
    std::size_t new_bytes = 0;     // since their sizes were added up
    std::set<std::string> closed;  // private ones, until somebody writes there again
    std::map<std::string, std::int64_t> cleared;  // the time of the last message that the user has removed
    LookAlikes authors;
    // The number under which each person was heard of last; by unique id.
    struct LastSeen {
        std::int64_t client = 0;
        std::int64_t wrote_from = 0;  // when he has only come there, and wrote from elsewhere before
        Time since;
    };
    std::map<std::string, LastSeen> last_seen_at;
    std::map<std::string, std::string> drafts;  // what stands in the message field, by conversation
};

// Those whose history is here, and nothing has been missed since. Kept for each login.
struct ReadHistories {
    std::set<std::string> conversations;
};

}  // namespace kq
