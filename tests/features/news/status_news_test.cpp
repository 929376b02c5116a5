#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/log.h"
#include "features/features.h"
#include "features/updates/update_info.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct StatusNewsTest : testing::Test, TestProgram {
    // the answers of the news service and of the update service
    std::string news = R"({"ok": true, "items": []})", updates = "{}";
    seconds delay{0};                // how long the service takes to send the German news
    std::vector<std::string> asked;  // "3 /api/...": a request for this path in minute 3
    std::vector<std::string> log;
    const Time start = runtime.now();

    StatusNewsTest() {
        set_log_sink([this](const LogRecord& record) { log.emplace_back(record.message); });
    }
    ~StatusNewsTest() { set_log_sink({}); }
    void begin(const Services& services = {.updates = "https://u.example", .news = "https://n.example"}) {
        program.services = services;
        program.http = [this](HttpRequest request) -> Task<HttpAnswer> {
            auto minute = std::chrono::duration_cast<minutes>(runtime.now() - start).count();
            asked.push_back(std::to_string(minute) + " " + request.url.substr(17));
            if (request.url.starts_with("https://u.example/")) co_return HttpAnswer{200, "", {}, updates};
            if (request.url.ends_with("=de")) co_await runtime.sleep_for(delay);
            if (news.empty()) co_return HttpAnswer{503, "", {}, "{}"};
            co_return HttpAnswer{200, "", {}, news};
        };
        add_news(program);
    }
    // Loads the news again and returns their texts. Each call takes a minute of simulated time.
    std::vector<std::string> refresh(const Json& language = "de") {
        std::vector<std::string> texts;
        for (const Json& entry : *ask("app:refresh-status-news", {{"lang", language}}))
            texts.push_back(entry["text"]);
        return texts;
    }
};

TEST_F(StatusNewsTest, TellsANewerVersionAndWhatTheServiceSays) {
    auto version = client_version_numbers();
    auto offer = [&](std::uint64_t major, std::uint64_t timestamp) {
        Json numbers{
            {"major", major}, {"minor", version.minor}, {"patch", version.patch}, {"timestamp", timestamp}};
        updates = json_text({{"beta", {{{"platform", "linux"}, {"version", numbers}}}}});
    };
    offer(version.major + 1, 8);
    news = R"({"ok": true, "items": [
        {"id": 9, "sort_order": 1, "text": "third", "url": " https://example.org/a "},
        {"id": -3.9, "sort_order": 1, "text": " second ", "url": "file:///etc/passwd"},
        {"id": 4, "sort_order": 0.5, "text": "first", "url": " "}, {"id": 5, "sort_order": 0, "text": " "}]})";
    begin();
    EXPECT_EQ(ask("app:get-status-news"), Json::array());  // the service has not answered yet
    auto newer = std::to_string(version.major + 1) + client_version_numbers().text().substr(1);
    Json list =
        Json::array({{{"id", "fnm2-update:" + newer + ":8"}, {"action", "open-updater"}, {"text", ""}},
                     {{"id", "fnm2-news:4"}, {"action", "none"}, {"text", "first"}},
                     {{"id", "fnm2-news:-3"}, {"action", "none"}, {"text", "second"}},
                     {{"id", "fnm2-news:9"},
                      {"action", "open-external"},
                      {"text", "third"},
                      {"url", "https://example.org/a"}}});
    auto shown = *ask("app:get-status-news");
    EXPECT_THAT(shown[0]["text"].get<std::string>(), HasSubstr(newer));
    list[0]["text"] = shown[0]["text"];
    EXPECT_EQ(shown, list);
    EXPECT_EQ(events_named("app:on-status-news-changed"), std::vector{list});

    // The program asks the update service for a newer version at most every ten minutes. A newer build of the
    // same version counts, too.
    for (auto [minutes_later, timestamp, notices] : {std::tuple{7, 0, 1}, {10, 0, 0}, {10, 1, 1}}) {
        offer(version.major, version.timestamp + timestamp);
        runtime.run_for(minutes(minutes_later));
        EXPECT_EQ(refresh().size(), 3 + notices);
    }
}

TEST_F(StatusNewsTest, ABrokenAnswerLeavesWhatWasThere) {
    news = R"({"ok": true, "items": [{"id": 1, "sort_order": 1, "text": "kept"}]})";
    updates = "<html>";
    begin();
    EXPECT_THAT(refresh(), ElementsAre("kept"));
    for (auto broken : {"", "<html>", "[]", R"({"ok": "true", "items": []})", R"({"ok": false, "items": []})",
                        R"({"ok": true, "items": {}})",
                        R"({"ok": true, "items": [{"id": 2, "sort_order": 1, "text": "x"}, 7]})",
                        R"({"ok": true, "items": [{"id": 2, "text": "x"}]})",
                        R"({"ok": true, "items": [{"id": "2", "sort_order": 1, "text": "x"}]})"}) {
        auto before = asked.size();
        news = broken;
        EXPECT_THAT(refresh(), ElementsAre("kept")) << broken;
        EXPECT_GT(asked.size(), before);
        runtime.run_for(minutes(5));
    }
}

TEST_F(StatusNewsTest, NobodyIsFloodedWithNews) {
    Json items = Json::array();
    for (int i = 0; i < 200; ++i)
        items.push_back({{"id", i}, {"sort_order", i}, {"text", std::string(1000, 'x')}});
    news = json_text({{"ok", true}, {"items", items}});
    begin();
    auto texts = refresh();
    EXPECT_EQ(texts.size(), 100);
    EXPECT_EQ(texts[0].size(), 500);
}

TEST_F(StatusNewsTest, AServiceThatFailsIsAskedLessOften) {
    news = "";
    begin({.news = "https://n.example"});
    for (int minute = 0; minute < 19; ++minute) refresh();
    auto at = [](const char* minute) { return minute + std::string(" /api/news-ticker?lang=de"); };
    EXPECT_THAT(asked, ElementsAre(at("0"), at("1"), at("2"), at("4"), at("8"), at("13"), at("18")));
    EXPECT_THAT(log,
                ElementsAre(HasSubstr("(backoff 30s): News-Ticker HTTP 503 ("), HasSubstr("(backoff 300s)"),
                            HasSubstr("(backoff 300s)"), HasSubstr("(backoff 300s)")));

    runtime.run_for(minutes(5));
    news = R"({"ok": true, "items": []})";
    refresh();
    news = "";
    asked.clear();
    for (int minute = 0; minute < 2; ++minute) refresh();
    EXPECT_EQ(asked.size(), 2);
}

TEST_F(StatusNewsTest, ASlowAnswerDoesNotReplaceANewerOne) {
    delay = seconds(10);
    begin();
    runtime.run_for(seconds(1));
    news = R"({"ok": true, "items": [{"id": 1, "sort_order": 1, "text": "Hello"}]})";
    for (auto [language, sent] : {std::pair<Json, std::string>{"en", "=en"}, {"en-GB", "=de"}, {7, "=de"}}) {
        refresh(language);
        EXPECT_THAT(asked.back(), testing::EndsWith(sent));
    }
    EXPECT_EQ(events_named("app:on-status-news-changed").size(), 4);
}

TEST_F(StatusNewsTest, WithoutServicesNobodyIsAskedAndNothingIsSaid) {
    begin({});
    EXPECT_THAT(refresh(), IsEmpty());
    EXPECT_THAT(asked, IsEmpty());
    EXPECT_THAT(log, IsEmpty());
}

}  // namespace
}  // namespace kq
