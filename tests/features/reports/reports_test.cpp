#include "features/reports/reports.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/test_program.h"

namespace kq {
namespace {

using testing::HasSubstr;

// Simulates the maker's website. The program first loads a web form from there. When the program sends the
// form back, the website answers with `answer`.
struct ReportsTest : testing::Test, TestProgram {
    std::vector<HttpRequest> requests;
    HttpAnswer form{.status = 200,
                    .headers = {{"set-cookie", "session=1; Path=/"}},
                    .body = "<input name=\"csrf_token\" value=\"t0k3n\">"};
    HttpAnswer answer{.status = 200, .body = "<div class=\"fr-success\">Thank <b>you</b></div>"};
    HttpAnswer target{.status = 200, .body = "<h1>Danke, ist raus!</h1>"};
    Reports reports{.runtime = runtime,
                    .desktop = desktop,
                    .http = [this](HttpRequest request) -> Task<HttpAnswer> {
                        requests.push_back(request);
                        if (requests.size() == 1) co_return form;
                        if (requests.size() > 2) co_return target;
                        if (answer.status == 0) co_return fail("no network");
                        co_return answer;
                    },
                    .site = "https://maker.example",
                    .log_folder = folder.path / "logs",
                    .current_log = [] { return fs::path(); }};

    ReportsTest() {
        add_report_requests(router, reports);
        fs::create_directories(reports.log_folder);
        std::ofstream(reports.log_folder / "client-1.log") << "connecting to voice.example.org:9987\n";
    }
    Json report(const Json& change = Json::object()) {
        Json payload{{"description", " It is silent "}, {"email", "ann@example.org"}, {"attachLogs", true}};
        payload.update(change);
        return send("app:send-problem-report", payload);
    }
    Json wish(const Json& change = Json::object()) {
        Json payload{{"title", "More"}, {"description", "of it"}};
        payload.update(change);
        return send("app:send-feature-request", payload);
    }
    Json send(const std::string& channel, const Json& payload) {
        requests.clear();
        desktop.opened_with_system.clear();
        auto reply = ask(channel, payload);
        return reply ? *reply : Json(reply.error().text);
    }
};

TEST_F(ReportsTest, WhatIsSentIsWhatWasShown) {
    Json shown = (*ask("app:preview-problem-report-logs"))["files"][0];
    EXPECT_EQ(shown["content"], "connecting to <server-1>:9987\n");

    EXPECT_EQ(report(), Json({{"ok", true}, {"files", {"client-1.log"}}}));
    ASSERT_EQ(requests.size(), 2);
    EXPECT_EQ(requests[1].url, "https://maker.example/bug-report");
    EXPECT_THAT(requests[1].headers,
                testing::Contains(std::pair<std::string, std::string>("Cookie", "session=1")));
    const std::string& body = *requests[1].body;
    auto field = [](std::string name, std::string value) {
        return "name=\"" + name + "\"\r\n\r\n" + value + "\r\n";
    };
    EXPECT_THAT(body, HasSubstr(field("csrf_token", "t0k3n")));
    EXPECT_THAT(body, HasSubstr(field("website", "")));
    EXPECT_THAT(body, HasSubstr(field("guest_email", "ann@example.org")));
    EXPECT_THAT(body, HasSubstr(field("actual_behavior", "It is silent")));
    EXPECT_THAT(body, HasSubstr("filename=\"client-1.log\"\r\nContent-Type: text/plain\r\n\r\n" +
                                shown["content"].get<std::string>()));

    EXPECT_EQ(wish({{"name", " Ann "}}), Json({{"ok", true}}));
    EXPECT_EQ(requests[1].url, "https://maker.example/feature-requests");
    EXPECT_THAT(*requests[1].body, HasSubstr(field("guest_name", "Ann")));
}

TEST_F(ReportsTest, WhatCannotBeSentSaysWhy) {
    auto reason = [](const Json& answer) { return answer.is_string() ? answer : answer["error"]; };
    std::string long_text;
    for (int i = 0; i < 7000; ++i) long_text += "ü";
    EXPECT_EQ(report({{"description", long_text}})["ok"], true);
    EXPECT_EQ(reason(report({{"description", long_text + "x"}})), "Beschreibung zu lang");
    EXPECT_EQ(reason(report({{"description", " "}, {"email", ""}})), "description_required");
    EXPECT_EQ(reason(report({{"email", ""}})), "email_invalid");
    EXPECT_EQ(reason(report({{"attachLogs", "yes"}})), "logs_required");
    EXPECT_EQ(reason(wish({{"title", ""}})), "description_required");
    EXPECT_EQ(reason(wish({{"title", std::string(161, 'x')}})), "Text zu lang");
    EXPECT_EQ(reason(wish({{"email", "nobody"}})), "email_invalid");
    fs::remove(reports.log_folder / "client-1.log");
    EXPECT_EQ(reason(report()), "no_files");
    EXPECT_TRUE(requests.empty());
    EXPECT_TRUE(desktop.opened_with_system.empty());

    reports.site = "";
    EXPECT_EQ(ask("app:can-send-reports"), false);
    EXPECT_EQ(reason(wish()), "no_service");
    EXPECT_TRUE(desktop.opened_with_system.empty());
}

TEST_F(ReportsTest, WhatTheSiteDoesNotTakeCanBeSentByHand) {
    std::string page = "https://maker.example/bug-report", thanks = "<p>Thank you</p>";
    auto cleaned = reports.log_folder / "report";
    Json shown = (*ask("app:preview-problem-report-logs"))["files"][0];
    struct Case {
        int status;
        std::string body, error, message;
    };
    for (const Case& each : std::vector<Case>{
             {0, "", "network", "no network"},
             {200, "<div class=\"fr-error\">Don&#039;t <b>hurry</b></div>", "server", "Don't hurry"},
             {200, "<div class=\"fr-error big\">Thank you</div>", "unknown", "HTTP 200"},
             {200, "<p>Welcome</p>", "unknown", "HTTP 200"},
             {500, thanks, "unknown", "HTTP 500"},
         }) {
        answer = {.status = each.status, .body = each.body};
        EXPECT_EQ(
            report(),
            Json({{"ok", false}, {"error", each.error}, {"message", each.message}, {"logsAreOpen", true}}));
        EXPECT_EQ(desktop.opened_with_system, (std::vector{cleaned.string(), page}));
        EXPECT_EQ(read_file(cleaned / "client-1.log").value(), text_at(shown, "content"));
    }
    answer = {.status = 200, .body = thanks};
    EXPECT_EQ(report()["ok"], true);
    EXPECT_TRUE(desktop.opened_with_system.empty());

    form.headers = {};
    EXPECT_EQ(report()["error"], "csrf_failed");
    EXPECT_EQ(requests.size(), 1);
}

TEST_F(ReportsTest, FollowsTheSiteButNotElsewhere) {
    answer = {.status = 303, .headers = {{"location", "/thanks"}, {"set-cookie", "session=2"}}};
    EXPECT_EQ(report()["ok"], true);
    ASSERT_EQ(requests.size(), 3);
    EXPECT_EQ(requests[2].url, "https://maker.example/thanks");
    EXPECT_THAT(requests[2].headers,
                testing::Contains(std::pair<std::string, std::string>("Cookie", "session=2")));
    for (auto elsewhere : {"https://other.example/", "http://maker.example/", "https://maker.example:444/"}) {
        answer = {.status = 302, .headers = {{"location", elsewhere}}};
        EXPECT_EQ(report()["error"], "unknown");
        EXPECT_EQ(requests.size(), 2) << elsewhere;
    }
}

}  // namespace
}  // namespace kq
