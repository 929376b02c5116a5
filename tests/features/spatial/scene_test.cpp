#include "features/spatial/scene.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(Pose, NearPeopleAreLouder) {
    struct Case {
        const char *listener, *speaker;
        double loudness;
    };
    for (auto [listener, speaker, expected] : std::vector<Case>{
             {"{}", R"({"z": 11})", 0.25},
             {"{}", R"({"z": -11})", 0.2125},
             {"{}", R"({"x": 11})", 0.23125},
             {R"({"yawDeg": 90})", R"({"x": 11})", 0.25},
             {R"({"yawDeg": -270, "x": 100, "z": 5})", R"({"x": 111, "z": 5})", 0.25},
             {"{}", R"({"y": 100})", 1},
             {"{}", R"({"x": 22})", 0},
             {"{}", R"({"x": 0.25, "voiceRange": 0.2})", 0.23125},
             {"{}", R"({"x": 100, "volumeOverride": 2})", 1.6},
             {"{}", R"({"volumeOverride": -1})", 0},
             {"{}", R"({"volumeOverride": 1, "alive": false})", 0},
             {"null", R"({"x": "11", "alive": 0, "voiceRange": true})", 1},
         })
        EXPECT_NEAR(loudness(read_pose(parse_json(listener).value()), read_pose(parse_json(speaker).value())),
                    expected, 1e-9)
            << speaker;
}

}  // namespace
}  // namespace kq
