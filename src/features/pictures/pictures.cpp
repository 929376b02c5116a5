#include "features/pictures/pictures.h"

#include <QUrlQuery>

#include "features/features.h"
#include "features/pictures/drawings.h"
#include "features/pictures/picture_bytes.h"
#include "features/program.h"
#include "runtime/endpoint.h"

namespace kq {
namespace {

constexpr std::size_t most_bytes = 4 << 20;
constexpr int most_at_once = 40;  // who has a new banner every moment sends his guests to few addresses only

Result<PageFile> read_picture(std::string bytes, std::string_view announced) {
    if (announced.contains("svg") && is_plain_drawing(bytes))
        return PageFile{std::move(bytes), "image/svg+xml"};
    auto type = picture_type(bytes);
    if (type.empty()) return fail("Das ist kein Bild");
    auto pixels = pixels_of(bytes);
    if (pixels == 0 || pixels > most_small_pixels) return fail("Das Bild ist zu groß");
    return PageFile{std::move(bytes), std::string(type)};
}

// What is open to pictures of this server.
Reach nearest_for(const TabRegistry& tabs, const std::string& connection) {
    auto tab = tabs.find(connection);
    if (!tab || !tab->session.is_connected()) return Reach::internet;
    return reach_of(host_of(tab->session.found_at));
}

}  // namespace

Task<PageFile> fetch_picture(Runtime& runtime, const Http& http, std::string address, Reach nearest) {
    auto answer = CO_TRY(co_await http(
        {.url = std::move(address),
         .timeout = seconds(20),
         .body_limit = most_bytes,
         .redirects = 3,
         .may_connect = [nearest](const std::string& number) { return reach_of(number) >= nearest; }}));
    if (answer.status != 200) co_return fail("HTTP " + std::to_string(answer.status));
    co_return co_await runtime.on_pool(
        [&answer] { return read_picture(std::move(answer.body), answer.header("content-type")); });
}

namespace {

Task<PageFile> fetch_one_of_few(Runtime& runtime, const Http& http, std::string address, Reach nearest,
                                std::shared_ptr<int> under_way) {
    if (*under_way >= most_at_once) co_return fail("Zu viele Bilder auf einmal");
    ++*under_way;
    auto picture = co_await fetch_picture(runtime, http, std::move(address), nearest);
    --*under_way;
    co_return picture;
}

}  // namespace

void serve_pictures(Router& router, TabRegistry& tabs, Http http) {
    router.serve("kq-picture",
                 [&tabs, http = std::move(http),
                  under_way = std::make_shared<int>()](FileRequest asked) -> Task<PageFile> {
                     QUrlQuery query(QUrl(QString::fromStdString(asked.address)));
                     auto value = [&](const char* name) {
                         return query.queryItemValue(name, QUrl::FullyDecoded).toStdString();
                     };
                     return fetch_one_of_few(tabs.runtime, http, value("url"),
                                             nearest_for(tabs, value("server")), under_way);
                 });
}

void add_pictures(Program& program) {
    serve_pictures(program.router, program.tabs, program.http);
}

}  // namespace kq
