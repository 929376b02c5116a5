#include "session/channel_order.h"

#include <algorithm>
#include <list>
#include <optional>
#include <queue>
#include <tuple>

#include "session/properties.h"

namespace kq {
namespace {

// A channel's "channel_order" is the id of the channel directly above it, among the channels with the same
// parent. This function finds all channels with the parent `parent` and the "channel_order" `order`, and
// changes their "channel_order" to `next`. It leaves out the channel `cid`.
void relink(RecordList& channels, std::int64_t cid, std::int64_t parent, std::int64_t order,
            std::int64_t next) {
    for (const auto& channel : channels)
        if (channel.id != cid && prop_int(channel.properties, "channel_order") == order &&
            channel_parent_id(channel.properties) == parent)
            channels.set(channel.id, "channel_order", std::to_string(next));
}

}  // namespace

std::int64_t channel_parent_id(const PropertyMap& channel) {
    return prop_int(channel, channel.contains("pid") ? "pid" : "cpid");
}

void unlink_channel_order(RecordList& channels, std::int64_t cid) {
    auto channel = channels.find(cid);
    if (!channel) return;
    relink(channels, cid, channel_parent_id(*channel), cid, prop_int(*channel, "channel_order"));
}

void move_channel_in_list(RecordList& channels, std::int64_t cid, std::int64_t order, std::int64_t parent) {
    relink(channels, cid, parent, order, cid);
    channels.set(cid, "channel_order", std::to_string(order));
    channels.set(cid, "pid", std::to_string(parent));
    channels.set(cid, "cpid", std::to_string(parent));
}

std::set<std::int64_t> collect_channel_subtree(const RecordList& channels, std::int64_t cid) {
    std::multimap<std::int64_t, std::int64_t> below;
    for (const auto& channel : channels) below.emplace(channel_parent_id(channel.properties), channel.id);
    std::set<std::int64_t> subtree{cid};
    std::vector<std::int64_t> open{cid};
    while (!open.empty()) {
        auto [first, last] = below.equal_range(open.back());
        open.pop_back();
        for (; first != last; ++first)
            if (subtree.insert(first->second).second) open.push_back(first->second);
    }
    return subtree;
}

std::vector<std::size_t> display_order(const std::vector<Sibling>& siblings) {
    std::map<std::int64_t, std::size_t> by_cid;
    // A channel's "channel_order" is the id of the channel directly above it. `below` lists, for each channel
    // id, the channels that want to be directly below that channel. Each list is in the reverse order of
    // `siblings`, so that `take_below` can take the first channel from the list's end.
    std::map<std::int64_t, std::vector<std::size_t>> below;
    for (std::size_t i = siblings.size(); i-- > 0;) {
        by_cid[siblings[i].cid] = i;
        below[siblings[i].order].push_back(i);
    }
    auto take_below = [&](std::int64_t cid) -> std::optional<std::size_t> {
        auto found = below.find(cid);
        if (found == below.end() || found->second.empty()) return {};
        auto first = found->second.back();
        found->second.pop_back();
        return first;
    };

    // First place the channel at the top, then the channel directly below it, and so on. Normally this places
    // all channels.
    std::list<std::size_t> placed;
    std::vector<std::list<std::size_t>::iterator> place(siblings.size(), placed.end());
    auto is_placed = [&](std::size_t i) { return place[i] != placed.end(); };
    for (auto next = take_below(0); next; next = take_below(siblings[*next].cid))
        place[*next] = placed.insert(placed.end(), *next);

    // Then place the remaining channels, in the order of `siblings`. Each of them belongs directly below the
    // channel that its "channel_order" names, so it has to wait until that channel is placed.
    std::priority_queue<std::size_t, std::vector<std::size_t>, std::greater<>> ready;
    for (std::size_t i = 0; i < siblings.size(); ++i) {
        auto above = by_cid.find(siblings[i].order);
        if (!is_placed(i) && (siblings[i].order == 0 || above == by_cid.end() || is_placed(above->second)))
            ready.push(i);
    }
    while (!ready.empty()) {
        auto next = ready.top();
        ready.pop();
        auto above = by_cid.find(siblings[next].order);
        bool follows = siblings[next].order != 0 && above != by_cid.end();
        place[next] = placed.insert(follows ? std::next(place[above->second]) : placed.end(), next);
        while (auto waiting = take_below(siblings[next].cid)) ready.push(*waiting);
    }

    // The channels that are still not placed come last. Their "channel_order" values form a loop, or lead to
    // a loop.
    std::vector<std::size_t> result(placed.begin(), placed.end());
    auto placed_count = std::ptrdiff_t(result.size());
    for (std::size_t i = 0; i < siblings.size(); ++i)
        if (!is_placed(i)) result.push_back(i);
    std::sort(result.begin() + placed_count, result.end(), [&](std::size_t a, std::size_t b) {
        return std::tie(siblings[a].order, siblings[a].lower_name, a) <
               std::tie(siblings[b].order, siblings[b].lower_name, b);
    });
    return result;
}

}  // namespace kq
