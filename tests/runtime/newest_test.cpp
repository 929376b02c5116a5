/*
 * Checks a place for a single value that a writer replaces and a reader takes. Putting a value
 * returns the one that nobody took, so the writer can use its memory again, and a waiting reader
 * ends when its stop token asks for it.
 */
#include "runtime/newest.h"

#include <thread>

namespace kq {
namespace {

TEST(Newest, GivesTheLastOneAndHandsBackWhatWasDropped) {
    Newest<std::string> pictures;
    EXPECT_EQ(pictures.take(), std::nullopt);
    EXPECT_EQ(pictures.put("one"), std::nullopt);
    EXPECT_EQ(pictures.put("two"), "one");
    EXPECT_EQ(pictures.take(), "two");
    EXPECT_EQ(pictures.put("three"), std::nullopt);
    EXPECT_EQ(pictures.wait({}), "three");
}

TEST(Newest, ASlowReaderSeesTheLastPictureAndNoneTwiceOrTorn) {
    constexpr int last = 20'000;
    Newest<std::vector<int>> pictures;
    std::vector<int> seen;
    std::jthread reader([&](std::stop_token stop) {
        while (auto picture = pictures.wait(stop)) {
            EXPECT_EQ(picture->size(), 100u);
            // All 100 numbers of a picture are equal, so different ends would mean a mixture of
            // two.
            EXPECT_EQ(picture->front(), picture->back());
            seen.push_back(picture->front());
            if (seen.back() == last) return;
        }
    });
    std::vector<int> memory;
    for (int number = 1; number <= last; ++number) {
        memory.assign(100, number);
        // Takes back the memory of a dropped picture, or starts with an empty vector if the reader
        // took it.
        memory = pictures.put(std::move(memory)).value_or(std::vector<int>());
    }
    reader.join();
    EXPECT_EQ(seen.back(), last);
    // With less_equal, two equal neighbours count as unsorted, so this also rules out a picture
    // seen twice.
    EXPECT_TRUE(std::ranges::is_sorted(seen, std::less_equal()));
}

TEST(Newest, WaitingEndsWhenAskedTo) {
    Newest<int> pictures;
    // Starts with a value, so the empty result at the end must come from wait.
    std::optional<int> got = 1;
    std::jthread reader([&](std::stop_token stop) { got = pictures.wait(stop); });
    reader.request_stop();
    reader.join();
    EXPECT_EQ(got, std::nullopt);
}

}  // namespace
}  // namespace kq
