#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "session/records.h"

namespace kq {

// The program adds this property to the channels to which the user has not subscribed. The server does not
// tell who is in such a channel.
inline constexpr const char* unsubscribed_key = "kq_unseen";

// Each channel has the id of its parent, and the id of the channel directly above it ("channel_order", 0 =
// first). If a channel moves, the server reports only that channel. These functions then correct the channels
// around it.

std::int64_t channel_parent_id(const PropertyMap& channel);  // 0 = top level

// Removes the channel from the order of its siblings. Call this before the channel gets its new place.
void unlink_channel_order(RecordList& channels, std::int64_t cid);
// Moves the channel to a new parent, directly below the channel `order`.
void move_channel_in_list(RecordList& channels, std::int64_t cid, std::int64_t order, std::int64_t parent);

// Returns the channel's id and those of all channels below it.
std::set<std::int64_t> collect_channel_subtree(const RecordList& channels, std::int64_t cid);

struct Sibling {
    std::int64_t cid = 0;
    std::int64_t order = 0;
    std::string_view lower_name;
};
// Returns the indexes of the siblings in the order in which pages show them. This also works while the server
// is still sending changes, and the order has gaps, forks or loops.
std::vector<std::size_t> display_order(const std::vector<Sibling>& siblings);

}  // namespace kq
