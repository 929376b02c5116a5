/*
 * Runs the server list request against a fake HTTP function and checks that the service's JSON
 * reaches the page unchanged, or that a fixed empty list replaces it when the status, the body or
 * the address is of no use.
 */
#include <gtest/gtest.h>

#include "features/features.h"
#include "support/test_program.h"

namespace kq {
namespace {

TEST(ServerList, IsHandedOnAsItCame) {
    const Json nothing{{"ok", false}, {"servers", Json::array()}};
    // The extra field "more" shows that the answer is not rebuilt from known fields.
    const Json servers{{"ok", true}, {"servers", {{{"name", "Harbour"}}}}, {"more", 7}};
    struct Case {
        std::string service;
        HttpAnswer answer;
        Json expected;
    };
    for (const Case& each :
         std::vector<Case>{{"https://s.example", {200, "", {}, json_text(servers)}, servers},
                           {"https://s.example", {500, "", {}, json_text(servers)}, nothing},
                           {"https://s.example", {200, "", {}, "<html>"}, nothing},
                           {"", {200, "", {}, json_text(servers)}, nothing}}) {
        TestProgram test;
        std::string asked;
        test.program.http = [&](HttpRequest request) -> Task<HttpAnswer> {
            asked = request.url;
            co_return each.answer;
        };
        test.program.services.server_list = each.service;
        add_server_list(test.program);
        EXPECT_EQ(test.ask("weblist:list-servers"), each.expected);
        // Without a service address no request goes out, so asked keeps its empty start value.
        EXPECT_EQ(asked, each.service.empty() ? "" : "https://s.example/api/servers");
    }
}

}  // namespace
}  // namespace kq
