#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/common_code.h"

// Makes the build of the tests faster. Nearly every test file compares values of the types below, such as
// JSON and text. This file is part of the precompiled header, so the compiler generates the code for these
// comparisons only once.
namespace kq::common_code {

inline void comparisons(const Json& json, const Result<Json>& result, const std::string& text, int number) {
    EXPECT_EQ(json, json);
    EXPECT_EQ(json, text);
    EXPECT_EQ(json, "text");
    EXPECT_EQ(json, number);
    EXPECT_EQ(json, true);
    EXPECT_EQ(json, nullptr);
    EXPECT_EQ(result, json);
    EXPECT_EQ(text, text);
    EXPECT_EQ(text, "text");
    EXPECT_EQ(number, number);
    EXPECT_EQ(std::size_t(number), number);
    EXPECT_EQ(std::size_t(number), std::size_t(number));
    EXPECT_EQ(std::int64_t(number), number);
    EXPECT_EQ(number == 0, true);
    EXPECT_EQ(std::vector{text}, std::vector{text});
    EXPECT_THAT(text, testing::HasSubstr("text"));
    EXPECT_THAT(std::vector{text}, testing::ElementsAre("text"));
}

}  // namespace kq::common_code
