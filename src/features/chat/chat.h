#pragma once

#include <deque>
#include <map>
#include <set>

#include "ipc/router.h"
#include "session/look_alikes.h"
#include "session/session.h"

namespace kq {

// The conversations of a tab.
struct ChatState {
    std::deque<Json> messages;     // in the form that pages receive; at most 10,000, and about 32 MiB
    std::size_t new_bytes = 0;     // received since the size of all messages was last measured
    std::set<std::string> closed;  // private conversations that are closed until the partner writes again
    // For each conversation: the time of the newest message that the user has removed.
    std::map<std::string, std::int64_t> cleared;
    LookAlikes authors;
    // The client number under which each person was last seen, by unique id.
    struct LastSeen {
        std::int64_t client = 0;
        // If the person has logged in again since their last message, this is the client number from which
        // they wrote that message. Otherwise it is 0.
        std::int64_t wrote_from = 0;
        Time since;
    };
    std::map<std::string, LastSeen> last_seen_at;
    std::map<std::string, std::string> drafts;  // the text in the message field, by conversation
};

// The conversations whose history was read from the server since the last login. When the user comes back to
// a channel, its history must be read again, because they have missed messages.
struct ReadHistories {
    std::set<std::string> conversations;
};

}  // namespace kq
