#include "features/spatial/positions.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

Json place(int id, const char* nickname, double x, double z) {
    return {{"clientId", id}, {"nickname", nickname}, {"uiX", x}, {"uiZ", z}};
}

TEST(Positions, ALeftAndARightEar) {
    struct Case {
        double x, z;
        float left, right;
    };
    for (auto [x, z, left, right] : std::vector<Case>{{5, 0, 0.0874f, 0.4372f},
                                                      {-5, 0, 0.4372f, 0.0874f},
                                                      {0, -5, 0.4727f, 0.4727f},
                                                      {0, 5, 0.4018f, 0.4018f},
                                                      {0, 0, 1, 1},
                                                      {10, 10, 0.0463f, 0.1065f}}) {
        auto gains = stereo_gains(place(1, "", x, z));
        EXPECT_NEAR(gains.left, left, 1e-4) << x << " " << z;
        EXPECT_NEAR(gains.right, right, 1e-4) << x << " " << z;
    }
}

TEST(Positions, RemembersPeopleByTheirNames) {
    Positions before(nullptr);
    EXPECT_TRUE(before.change({{"clients", {place(7, " Ada ", 3, 40)}}}, "tab"));
    EXPECT_FALSE(before.change({{"clients", {place(7, " Ada ", 3, 40)}}}, "tab"));
    EXPECT_TRUE(before.change({{"enabled", true}}, ""));

    Positions later(parse_json(json_text(before.file())).value());
    later.change({{"seed", true},
                  {"clients", {place(9, "ADA", 0, 0), place(10, "Bob", 1, 1), place(70000, "x", 1, 1)}}},
                 "other");
    EXPECT_EQ(later.state()["clients"], Json({place(9, "ADA", 3, 10), place(10, "Bob", 1, 1)}));
    StereoGains middle, aside = stereo_gains(place(0, "", 3, 10));
    ASSERT_NE(aside, middle);
    EXPECT_EQ(later.gains("other", 9, "ADA"), aside);
    // For spatial sound, the program stores people's positions by their names. So it finds Ada's position on
    // another server, too. Eve now has the client id that Ada had before, but must not get Ada's position.
    EXPECT_EQ(later.gains("third", 5, "ada "), aside);
    EXPECT_EQ(later.gains("other", 9, "Eve"), middle);

    later.change({{"prune", true}, {"clients", {{{"clientId", 10}}}}}, "other");
    EXPECT_EQ(later.state()["clients"].size(), 1u);
    later.change({{"enabled", false}}, "other");
    EXPECT_EQ(later.gains("other", 9, "ADA"), middle);
}

TEST(Positions, ArrangesEverybodyInACircle) {
    Positions positions(nullptr);
    positions.change({{"clients", {place(1, "a", 0, 0), place(2, "b", 0, 0), place(3, "c", 0, 0)}},
                      {"arrangeAroundMe", Json::object()}},
                     "tab");
    const Json& clients = positions.state()["clients"];
    double expected[3][2] = {{0, -5}, {2.113, -4.532}, {3.830, -3.214}};
    for (std::size_t i = 0; i < 3; ++i) {
        EXPECT_NEAR(clients[i]["uiX"].get<double>(), expected[i][0], 1e-3);
        EXPECT_NEAR(clients[i]["uiZ"].get<double>(), expected[i][1], 1e-3);
    }
    positions.change({{"arrangeAroundMe", {{"radius", 20}, {"angleStep", 0}}}}, "tab");
    EXPECT_EQ(clients[0]["uiZ"], -10.0);
}

}  // namespace
}  // namespace kq
