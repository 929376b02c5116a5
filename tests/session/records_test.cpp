#include "session/records.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(RecordList, KeepsNoMoreThanItsBudgetAndHasRoomAgainAfterwards) {
    RecordList list("clid");
    const std::string text(16'000, 'x');
    auto fill = [&] {
        for (int id = 1; id <= 200; ++id) {
            PropertyMap record{{"clid", std::to_string(id)}};
            for (int i = 0; i < 100; ++i) record["text " + std::to_string(i)] = text;
            list.merge(record);
        }
        std::size_t bytes = 0;
        for (auto& record : list)
            for (auto& [key, value] : record.properties) bytes += value.size();
        return bytes;
    };
    auto kept = fill();
    EXPECT_GT(kept, 60u << 20);
    EXPECT_LT(kept, 64u << 20);
    EXPECT_EQ(fill(), kept);  // storing the same values again needs no more memory
    list.set(1, "text 0", "short");
    EXPECT_EQ(list.find(1)->at("text 0"), "short");
    while (!list.empty()) list.remove(list.begin()->id);
    EXPECT_EQ(fill(), kept);
}

}  // namespace
}  // namespace kq
