/*
 * Checks how the answer of a licence service is read and how often the service is asked. The first
 * test feeds JSON straight to read_licence. The second registers the login hook, logs in
 * repeatedly with a replaced HTTP function and counts the requests.
 */
#include "features/info/licences.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/test_program.h"

namespace kq {
namespace {

TEST(Licence, IsWhatTheServiceSays) {
    struct Case {
        const char* answer;
        std::optional<std::int64_t> licence_class;
    };
    // 0 means that the service clearly reports no valid licence; an empty value means that the
    // answer could not be understood. The time is 1000, so a licence that expires at 1000 still
    // counts and one that expires at 999 does not.
    const Case cases[] = {{R"({"licensed": true, "type": 2})", 2},
                          {R"({"licensed": true, "type": " 3 ", "blacklist": "none", "expires": "1000"})", 3},
                          {R"({"licensed": true})", 0},
                          {R"({"licensed": true, "type": 7})", 0},
                          {R"({"licensed": false, "type": 2})", 0},
                          {R"({"licensed": true, "type": 2, "blacklist": "x"})", 0},
                          {R"({"licensed": true, "type": 2, "expires": 999})", 0},
                          {R"({"licensed": "true", "type": 2})", {}},
                          {"[]", {}}};
    for (auto& [answer, licence_class] : cases)
        EXPECT_EQ(read_licence(*parse_json(answer), 1000), licence_class) << answer;
}

TEST(Licence, IsAskedForOnceInTenMinutes) {
    TestProgram program;
    Connections& connections = program.connections;
    std::vector<std::string> asked;
    // The body counts even with status 500.
    Result<HttpAnswer> answer = HttpAnswer{.status = 500, .body = R"({"licensed": true, "type": 2})"};
    auto http = [&](HttpRequest request) -> Task<HttpAnswer> {
        asked.push_back(request.url);
        co_return answer;
    };
    look_up_licences(connections, http, "");
    // Without a service address no hook is registered.
    EXPECT_TRUE(connections.login_hooks.empty());
    look_up_licences(connections, http, "https://licences.example.org");

    auto tab = program.open_tab("a");
    auto log_in = [&] {
        tab->session.license_class = program.registry.cached_license(tab->session.address);
        connections.login_hooks.at(0)(tab);
        // The logins start at minutes 0, 6, 12 and 18. The second uses the stored answer; the
        // third comes after more than ten minutes and asks again.
        program.runtime.run_for(std::chrono::minutes(6));
        return tab->session.license;
    };
    EXPECT_EQ(log_in(), "CGL");
    EXPECT_EQ(log_in(), "CGL");
    EXPECT_THAT(asked, testing::ElementsAre(
                           "https://licences.example.org/admin/api/voip/license?address=a.example.org"));
    // The HTTP function refers to this variable, so later requests time out.
    answer = std::unexpected(http_timeout);
    EXPECT_EQ(log_in(), "none");
    EXPECT_EQ(log_in(), "none");  // after a failed request, the program asks again at the next login
    EXPECT_EQ(asked.size(), 3u);
}

}  // namespace
}  // namespace kq
