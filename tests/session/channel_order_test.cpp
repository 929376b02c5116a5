#include "session/channel_order.h"

#include <gtest/gtest.h>

#include <random>

#include "session/properties.h"

namespace kq {
namespace {

// Sorts channels by the protocol's rule, in a slow but simple way. The test compares the result with that of
// the fast function `display_order`.
std::vector<std::size_t> slow_display_order(const std::vector<Sibling>& siblings) {
    std::vector<std::size_t> remaining(siblings.size()), placed;
    std::iota(remaining.begin(), remaining.end(), 0);
    auto take = [&](auto wanted) -> std::optional<std::size_t> {
        auto found = std::ranges::find_if(remaining, wanted);
        if (found == remaining.end()) return {};
        auto index = *found;
        remaining.erase(found);
        return index;
    };
    auto in = [&](const std::vector<std::size_t>& list, std::int64_t cid) {
        return std::ranges::find_if(list, [&](auto i) { return siblings[i].cid == cid; });
    };
    std::int64_t above = 0;
    while (auto next = take([&](auto i) { return siblings[i].order == above; })) {
        placed.push_back(*next);
        above = siblings[*next].cid;
    }
    while (auto next = take([&](auto i) {
               return siblings[i].order == 0 || in(remaining, siblings[i].order) == remaining.end();
           })) {
        auto found = in(placed, siblings[*next].order);
        placed.insert(siblings[*next].order == 0 || found == placed.end() ? placed.end() : found + 1, *next);
    }
    std::ranges::sort(remaining, {},
                      [&](auto i) { return std::tuple(siblings[i].order, siblings[i].lower_name, i); });
    placed.insert(placed.end(), remaining.begin(), remaining.end());
    return placed;
}

TEST(ChannelOrder, FollowsTheRuleWhateverTheServerSends) {
    std::mt19937 random(1);
    auto up_to = [&](int last) { return std::uniform_int_distribution<>(0, last)(random); };
    constexpr std::string_view names[] = {"a", "b", "c"};
    for (int round = 0; round < 5000; ++round) {
        int count = up_to(8);
        std::vector<Sibling> siblings;
        for (int cid = 1; cid <= count; ++cid) siblings.push_back({cid, up_to(count + 1), names[up_to(2)]});
        std::ranges::shuffle(siblings, random);
        ASSERT_EQ(display_order(siblings), slow_display_order(siblings)) << "round " << round;
    }
}

TEST(ChannelOrder, NeighboursFollowAChannelThatLeavesAndOneThatComes) {
    RecordList channels("cid");
    for (auto [cid, pid, order] : {std::tuple(1, 0, 0), {2, 0, 1}, {3, 0, 2}, {4, 9, 0}, {5, 4, 0}})
        channels.merge({{"cid", std::to_string(cid)},
                        {"pid", std::to_string(pid)},
                        {"cpid", "77"},
                        {"channel_order", std::to_string(order)}});
    auto orders = [&] {
        std::string text;
        for (const auto& channel : channels) text += prop_text(channel.properties, "channel_order") + " ";
        return text;
    };
    unlink_channel_order(channels, 2);
    EXPECT_EQ(orders(), "0 1 1 0 0 ");
    move_channel_in_list(channels, 2, 0, 0);
    EXPECT_EQ(orders(), "2 0 1 0 0 ");
    unlink_channel_order(channels, 2);
    move_channel_in_list(channels, 2, 0, 9);
    EXPECT_EQ(orders(), "0 0 1 2 0 ");
    EXPECT_EQ(channel_parent_id(*channels.find(2)), 9);
    EXPECT_EQ(collect_channel_subtree(channels, 9), (std::set<std::int64_t>{9, 2, 4, 5}));
}

}  // namespace
}  // namespace kq
