#include "connection/failures.h"

#include <gtest/gtest.h>

#include "protocol/command.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

TEST(Failures, TellWhetherAnotherAttemptMakesSense) {
    for (auto text : {"connection refused", "Der Server antwortet nicht (timeout)",
                      "the urban server is full", "ein Urbanes Problem", "Passwort falsch", "bän"})
        EXPECT_TRUE(is_retryable_failure(text)) << text;
    for (auto text : {"you are BANNED", "ban", "a ban, sadly", "invalid server password", "error 3331",
                      "insufficient client permissions", "Kicked", "client is flooding too much"})
        EXPECT_FALSE(is_retryable_failure(text)) << text;
}

TEST(Failures, TellHowLongABanLasts) {
    struct Case {
        const char* text;
        std::chrono::seconds delay;
    };
    for (auto [text, delay] :
         {Case{"Flood ban; ban expires in 30 seconds", 35s},
          {"You are banned (ban expires in  2 minutes)", 135s},
          {"client is flooding too much", 600s},
          {"you are banned; ban expires in soon", 600s},
          {"the ban expires in 30 seconds", 0s},
          // A server may name any number: the sum must stay a time that a timer can take.
          {"3331 ban expires in 18446744073709551615 minutes", 3'155'760'015s},
          {"3331 ban expires in 99999999999999999999999 seconds", 3'155'760'005s}})
        EXPECT_EQ(ban_reconnect_delay(text), delay) << text;
}

TEST(Failures, NameTheSecurityLevelThatAServerDemands) {
    auto demanded = [](std::string extra) {
        return required_security_level(
            describe_server_error({{"id", "519"}, {"extra_msg", std::move(extra)}}));
    };
    EXPECT_EQ(demanded("23"), 23);
    EXPECT_EQ(demanded("300"), std::nullopt);
    EXPECT_EQ(demanded(""), std::nullopt);
    EXPECT_EQ(required_security_level("Sicherheitslevel"), std::nullopt);
}

}  // namespace
}  // namespace kq
