#include "session/node_ids.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(NodeIds, ANameMeansOneThingOnly) {
    EXPECT_EQ(channel_of_node(channel_node_id(12)), 12);
    EXPECT_EQ(client_of_node(client_node_id(7)), 7);
    for (auto text : {"", "12", "ch-", "ch-1a", "ch- 1", "CH-1", "ch-ch-1", "u-1", "server-root",
                      "ch-9223372036854775808"})
        EXPECT_FALSE(channel_of_node(text)) << text;
    EXPECT_FALSE(client_of_node("ch-7"));
}

TEST(NodeIds, WhereOnlyAChannelCanBeMeantItsNumberIsEnough) {
    for (auto text : {"12", "ch-12", "ch-ch-12"}) EXPECT_EQ(bare_channel_id(text), "12");
    EXPECT_EQ(bare_channel_id("u-12"), "u-12");
    EXPECT_EQ(bare_client_id("u-7"), "7");
}

}  // namespace
}  // namespace kq
