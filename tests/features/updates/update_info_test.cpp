#include "features/updates/update_info.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(UpdateInfo, FindsTheFirstEntryForThisComputer) {
    const auto info = *parse_json(R"({
        "beta": [7, {"platform": "win32", "version": {"major": 9}}, {"platform": "linux", "arch": "arm64"},
                 {"platform": "linux", "arch": null, "version": {"major": 4, "minor": "3", "patch": -1, "timestamp": 8}},
                 {"platform": "linux", "version": {"major": 5}}],
        "stable": [{"platform": "Linux"}], "odd": {"platform": "linux"}, "bare": [{"platform": "linux", "version": "4.4"}]})");
    EXPECT_EQ(latest_update_version(info, "beta"), (VersionNumbers{4, 0, 0, 8}));
    for (auto channel : {"stable", "odd", "Beta", ""})
        EXPECT_FALSE(find_update_asset(info, channel)) << channel;
    EXPECT_TRUE(find_update_asset(info, "bare"));
    EXPECT_FALSE(latest_update_version(info, "bare"));
    EXPECT_FALSE(find_update_asset(Json::array({1}), "beta"));
}

TEST(UpdateInfo, ReadsVersions) {
    using Numbers = std::array<std::uint64_t, 3>;
    const std::pair<std::string_view, Numbers> cases[] = {{"4.3.4", {4, 3, 4}},
                                                          {" vv4.10 ", {4, 10, 0}},
                                                          {"4.3.4-beta2", {4, 3, 4}},
                                                          {"4..5", {4, 0, 5}},
                                                          {"V4.3.4.1", {0, 3, 4}},
                                                          {"", {0, 0, 0}},
                                                          {"99999999999999999999.1", {0, 1, 0}}};
    for (const auto& [text, numbers] : cases) EXPECT_EQ(parse_version_triplet(text), numbers) << text;
}

}  // namespace
}  // namespace kq
