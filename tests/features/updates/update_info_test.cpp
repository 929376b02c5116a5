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

TEST(UpdateInfo, OnlyWhatIsNotOlderAndSignedByTheRightOneIsInstalled) {
    const std::string key = "ExD2ywOtWbpsasNdZRpIP4GdC+5a86Lq1SYnVWa0vhI=";
    const Json asset{{"sha256", "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"},
                     {"signature",
                      "aSkwyZ7pufCaxLlOdTtuYdUzIr5zuHXVheL1l/P65lyzekp1yJmUZ8"
                      "tZLPhGrlnVwN72rY3IaIK5I7WD2l31Bw=="}};
    Json changed = asset, other_program = asset;
    changed["sha256"] = "00";
    other_program["signature"] =
        "Ph/WivPQH1b5OyFGlZY2nDZo5dzyZ9x7+w98pwyJsNQy+Iv+cKskU8"
        "AKWSix9Ijj9oBHc5bU1VKfipO3sm6jAQ==";
    const auto same = client_version_numbers();
    const struct {
        const Json& offer;
        VersionNumbers version;
        std::string signed_by, error;
    } cases[] = {{asset, {5, 0, 0}, key, ""},
                 {asset, {5, 0, 1}, key, "failure.updateUnsigned"},
                 {changed, {5, 0, 0}, key, "failure.updateUnsigned"},
                 {other_program, {5, 0, 0}, key, "failure.updateUnsigned"},
                 {asset, {5, 0, 0}, "AAAA", "failure.updateUnsigned"},
                 {Json::object(), {5, 0, 0}, key, "failure.updateUnsigned"},
                 {Json::object(), {same.major, same.minor, same.patch}, "", ""},
                 {Json::object(), {1, 99, 0}, "", "failure.updateOlder"}};
    for (const auto& [offer, version, signed_by, error] : cases) {
        auto checked = check_update(offer, version, signed_by);
        EXPECT_EQ(checked ? "" : checked.error().key, error) << version.text();
    }
}

TEST(UpdateInfo, TellsWhetherSomethingNewerIsThere) {
    const struct {
        const char* version;  // the newest version that the server offers, as JSON
        std::string told;
    } cases[] = {
        {R"({"major": 4, "minor": 3, "patch": 10, "timestamp": 8})", R"(available "4.3.10" 8)"},
        {R"({"major": 4, "minor": 3, "patch": 4, "timestamp": -1})", R"(upToDate "4.3.4" null)"},
        {R"({"major": 4, "minor": 2, "patch": 9})", R"(upToDate "4.2.9" null)"},
        {R"({"major": "5", "minor": 3, "patch": 4})", R"(upToDate "0.3.4" null)"},
        {"null", R"(upToDate "0.0.0" null)"},
    };
    auto told = [](const std::optional<Json>& info) {
        const Json status = build_update_status(info, "beta", " v4.3.4", 7, true);
        EXPECT_EQ(status.size(), 9);
        return status["phase"].get<std::string>() + " " + status["latestVersion"].dump() + " " +
               status["latestTimestamp"].dump();
    };
    for (const auto& [version, expected] : cases)
        EXPECT_EQ(told(Json{{"beta", {{{"platform", "linux"}, {"version", *parse_json(version)}}}}}),
                  expected);
    EXPECT_EQ(told(Json{{"beta", {{{"platform", "linux"}}}}}), "upToDate null null");
    EXPECT_EQ(told(Json::array()), "upToDate null null");
    EXPECT_EQ(told({}), "unavailable null null");
}

}  // namespace
}  // namespace kq
