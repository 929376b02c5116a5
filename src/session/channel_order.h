#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "session/records.h"

namespace kq {

// A property that we add to those of the server: the user has not subscribed to the channel, so the server
// does not tell who is in it.
inline constexpr const char* unseen_mark = "kq_unseen";

// Each channel names the sibling directly above it ("channel_order", 0 for the first one) and its parent. A
// notification only tells of the channel that changed; these functions then correct its neighbours.

std::int64_t channel_parent_id(const PropertyMap& channel);  // 0 = top level

// Takes the channel out of the chain of its siblings. Call this while the channel still has its old place.
void unlink_channel_order(RecordList& channels, std::int64_t cid);
// Puts the channel directly below its new sibling `order` in the new parent.
void move_channel_in_list(RecordList& channels, std::int64_t cid, std::int64_t order, std::int64_t parent);

// The channel and all channels below it.
std::set<std::int64_t> collect_channel_subtree(const RecordList& channels, std::int64_t cid);

struct Sibling {
    std::int64_t cid = 0;
    std::int64_t order = 0;
    std::string_view lower_name;
};
// The indexes of the siblings in the order in which they are shown. This also works while the server is still
// sending changes, and the chain has gaps, forks or loops.
std::vector<std::size_t> display_order(const std::vector<Sibling>& siblings);

}  // namespace kq
