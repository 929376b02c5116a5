#include <gtest/gtest.h>

#include "features/features.h"
#include "support/test_program.h"

namespace kq {
namespace {

struct StatusItemsTest : testing::Test, TestProgram {
    Json stored() { return read_json_file(folder.path, "status-bar-display-prefs.json"); }
    Json patch(const Json& change) { return *ask("app:patch-status-bar-display-preferences", change); }
};

TEST_F(StatusItemsTest, AreRememberedAndToldToEveryPage) {
    add_status_items(program);
    Json prefs{{"nickname", true},
               {"identity", false},
               {"ping", false},
               {"connectionQuality", true},
               {"serverAddress", false}};
    EXPECT_EQ(ask("app:get-status-bar-display-preferences"), prefs);
    EXPECT_EQ(stored(), nullptr);
    prefs["ping"] = true;
    EXPECT_EQ(patch({{"ping", true}, {"nickname", "no"}, {"other", true}}), prefs);
    EXPECT_EQ(stored(), prefs);
    EXPECT_EQ(patch(Json::array({false})), prefs);
    EXPECT_EQ(events_named("app:on-status-bar-display-preferences-changed"), (std::vector{prefs, prefs}));
}

TEST_F(StatusItemsTest, OfANewerVersionOrWrittenByHandStay) {
    write_json_file(folder.path, "status-bar-display-prefs.json", {{"clock", 24}, {"ping", 1}}).value();
    add_status_items(program);
    auto prefs = *ask("app:get-status-bar-display-preferences");
    EXPECT_EQ(prefs["clock"], 24);
    EXPECT_EQ(prefs["ping"], 1);
    EXPECT_EQ(prefs["nickname"], true);
    prefs["ping"] = false;
    EXPECT_EQ(patch({{"ping", false}}), prefs);
    EXPECT_EQ(stored(), prefs);
}

}  // namespace
}  // namespace kq
