#include "features/reports/report_form.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(ReportForm, TellsAddressesFromOtherTexts) {
    for (auto text : {"a@b.c", "zoë@mail.example.org"}) EXPECT_TRUE(is_plausible_email(text)) << text;
    for (auto text : {"", "a@", "@b.c", "a@b", "a@.bc", "a@bc.", "a b@c.d", "a@c.d\u2003x", "a@b@c.d"})
        EXPECT_FALSE(is_plausible_email(text)) << text;
}

TEST(ReportForm, SendsBackCookiesAndToken) {
    EXPECT_EQ(cookie_header({{"set-cookie", " a=1 ; Path=/"},
                             {"server", "x=1"},
                             {"set-cookie", "; Path=/"},
                             {"set-cookie", "c=3\r\nHost: elsewhere"},
                             {"set-cookie", "b=2"}}),
              "a=1; b=2");
    EXPECT_EQ(csrf_token("<input name='other' value='no'><input NAME='csrf_token'\n value=\"x1\">"), "x1");
    EXPECT_EQ(csrf_token("<input name='csrf_token' value=''>"), std::nullopt);
}

}  // namespace
}  // namespace kq
