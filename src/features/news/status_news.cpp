#include "base/log.h"
#include "base/services.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/news/news_answer.h"
#include "features/program.h"
#include "features/updates/update_info.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/http.h"
#include "runtime/http_json.h"
#include "runtime/reply.h"
#include "session/settings.h"

namespace kq {
namespace {

struct StatusNews {
    Runtime& runtime;
    Events& events;
    const Http http;
    const std::string news_service, update_service;  // "" = there is none
    const Settings& settings;

    Json shown = Json::array();  // the news that were last sent to the pages
    // the refresh of the news that was started last; the next refresh waits until this one has ended
    std::optional<ReplyReceiver<bool>> last;

    Json told = Json::array();  // the last answer of the news service
    Time next_question{};       // back-off: after a failure the service is not asked before this time
    Time next_warning{};
    int failures = 0;  // failed requests in a row

    std::optional<VersionNumbers> offered;
    Time next_update_check{};
};

Task<> look_for_update(StatusNews& news) {
    auto address = service_url(news.update_service, "/api.php?type=update-info");
    if (!address || news.runtime.now() < news.next_update_check) co_return Result<>();
    news.next_update_check = news.runtime.now() + seconds(600);
    auto info = CO_TRY(co_await http_get_text(news.http, *address));
    news.offered = latest_update_version(info, update_channel(news.settings));
    co_return Result<>();
}

Json update_notice(const VersionNumbers& offered) {
    auto version = offered.text();
    return {{"id", "fnm2-update:" + version + ":" + std::to_string(offered.timestamp)},
            {"text", lookup_translation("desktop.updateAvailableNews", {{"version", version}})},
            {"action", "open-updater"}};
}

Task<Json> fetch_news(const StatusNews& news, std::string_view language) {
    constexpr seconds patience(12);
    auto url = news.news_service + "/api/news-ticker?lang=" + std::string(language);
    auto answer =
        co_await news.http({.url = url,
                            .headers = {{"Accept", "application/json"}, {"User-Agent", "TalvoriKQ-Client"}},
                            .timeout = patience,
                            .body_limit = 1 << 20,
                            .redirects = 10});
    if (!answer && answer.error() == http_timeout)
        co_return fail("News-Ticker-Timeout nach " + std::to_string(patience.count()) + "s (" + url + ")");
    if (!answer) co_return std::unexpected(answer.error());
    if (answer->status < 200 || answer->status > 299)
        co_return fail("News-Ticker HTTP " + std::to_string(answer->status) + " (" + url + ")");
    co_return read_news(parse_json(valid_text(std::move(answer->body))).value_or(Json()));
}

// Requests the news from the service. If it does not answer, the previous news are kept.
boost::asio::awaitable<void> ask_for_news(StatusNews& news, std::string_view language) {
    if (news.news_service.empty() || news.runtime.now() < news.next_question) co_return;
    auto answer = co_await fetch_news(news, language);
    if (answer) {
        news.told = std::move(*answer);
        news.failures = 0;
        co_return;
    }
    auto now = news.runtime.now();
    auto rest = std::min(seconds(300), seconds(30) * (1 << std::min(news.failures++, 4)));
    news.next_question = now + rest;
    if (now < news.next_warning) co_return;
    news.next_warning = now + seconds(300);
    auto kept = news.told.empty() ? "" : " — behalte " + std::to_string(news.told.size()) + " Cache-Einträge";
    log_warning("[status-news] news ticker unavailable (backoff " + std::to_string(rest.count()) + "s)" +
                kept + ": " + answer.error().text);
}

// One refresh at a time: otherwise a slow answer in the previous language could replace a newer one.
Task<Json> refresh(StatusNews& news, std::string_view language) {
    auto [end, receiver] = make_reply<bool>(news.runtime);
    if (auto before = std::exchange(news.last, receiver)) co_await before->wait();

    if (auto looked = co_await look_for_update(news); !looked)
        log_warning("[status-news] update check failed: " + looked.error().text);
    co_await ask_for_news(news, language);

    news.shown = news.told;
    if (news.offered && *news.offered > client_version_numbers())
        news.shown.insert(news.shown.begin(), update_notice(*news.offered));
    emit_event(news.events, "app:on-status-news-changed", news.shown);
    co_return news.shown;
}

}  // namespace

// The news in the status bar: a newer version of the program, and then the news from the news service. They
// are loaded at the start, and again when a page requests it.
void add_news(Program& program) {
    Router& router = program.router;
    Runtime& runtime = program.runtime;
    auto news = std::make_shared<StatusNews>(runtime, program.events, program.http, program.services.news,
                                             program.services.updates, program.settings);
    router.add("app:get-status-news", [news](IpcRequest&) -> Task<Json> { co_return news->shown; });
    router.add("app:refresh-status-news", [news](IpcRequest& request) {
        return refresh(*news, request.text("lang") == "en" ? "en" : "de");
    });
    runtime.spawn([news]() -> Task<> {
        auto fetched = co_await refresh(*news, "de");
        co_return fetched ? Result<>() : std::unexpected(fetched.error());
    });
}

}  // namespace kq
