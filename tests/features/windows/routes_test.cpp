#include "features/windows/routes.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(Routes, CarryWhatHasAValue) {
    EXPECT_EQ(build_route("server-edit", {{"connectionId", ""}}), "server-edit");
    EXPECT_EQ(build_route("a", {{"x", ""}, {"name", "two words & ä*-._~"}, {"y", "1"}}),
              "a?name=two+words+%26+%C3%A4*-._%7E&y=1");

    Json payload{{"whole", 42}, {"real", 42.0}, {"text", " 42 "}, {"part", 1.5}, {"huge", 1e300},
                 {"yes", true}, {"no", false},  {"blank", "  "},  {"list", {1}}, {"nothing", nullptr}};
    for (auto [key, text] : {std::pair{"whole", "42"},
                             {"real", "42"},
                             {"text", "42"},
                             {"part", "1.5"},
                             {"yes", "1"},
                             {"no", "0"},
                             {"blank", ""},
                             {"list", ""},
                             {"nothing", ""},
                             {"missing", ""}})
        EXPECT_EQ(parameter_text(payload, key), text) << key;
    EXPECT_EQ(parameter_text("no object", "whole"), "");
}

}  // namespace
}  // namespace kq
