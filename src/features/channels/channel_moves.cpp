#include "features/channels/channel_moves.h"

#include <algorithm>

#include "session/channel_order.h"
#include "session/node_ids.h"
#include "session/properties.h"

namespace kq {
namespace {

bool lies_in(const RecordList& channels, std::int64_t cid, std::int64_t other) {
    auto channel = channels.find(cid);
    // go up from parent to parent; the number of steps is limited, because the parents may form a loop
    for (std::size_t i = 0; channel && i < channels.size(); ++i) {
        auto parent = channel_parent_id(*channel);
        if (parent == other) return true;
        channel = channels.find(parent);
    }
    return false;
}

}  // namespace

Result<std::vector<ChannelMove>> plan_channel_moves(const RecordList& channels,
                                                    const std::vector<std::string>& ids,
                                                    std::string_view target, std::string_view mode) {
    auto target_id = channel_of_node(target);
    if (!target_id) return fail("failure.targetInvalid");
    auto target_channel = channels.find(*target_id);
    if (!target_channel) return fail("failure.targetMissing");

    std::vector<std::int64_t> named, moving;
    for (const auto& id : ids)
        if (auto cid = channel_of_node(id); cid && *cid != *target_id && !std::ranges::count(named, *cid))
            named.push_back(*cid);
    for (auto cid : named)
        if (!lies_in(channels, *target_id, cid) &&
            std::ranges::none_of(named, [&](auto other) { return lies_in(channels, cid, other); }))
            moving.push_back(cid);

    ChannelMove next{.parent = channel_parent_id(*target_channel), .order = *target_id};
    if (mode == "before") {
        next.order = prop_int(*target_channel, "channel_order");
        // Insert the moved channels below the channel that is directly above the target. If that channel is
        // being moved, too, go further up to the nearest channel that is not being moved.
        for (std::size_t i = 0; i < moving.size() && std::ranges::count(moving, next.order); ++i)
            if (auto above = channels.find(next.order)) next.order = prop_int(*above, "channel_order");
    } else if (mode != "after") {
        next = {.parent = *target_id};
    }
    std::vector<ChannelMove> moves;
    for (auto cid : moving) {
        next.channel = cid;
        moves.push_back(next);
        next.order = cid;
    }
    return moves;
}

}  // namespace kq
