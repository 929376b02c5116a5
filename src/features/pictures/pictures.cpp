#include "features/pictures/pictures.h"

#include <QUrlQuery>
#include <map>

#include "base/web_address.h"
#include "features/features.h"
#include "features/pictures/picture_bytes.h"
#include "features/program.h"
#include "runtime/endpoint.h"

namespace kq {
namespace {

constexpr std::size_t most_bytes = 4 << 20;
// The most pictures that are downloaded at once for one server. Without this limit a server could name new
// banners all the time, and so make its visitors flood other web sites with requests.
constexpr int most_at_once = 40;

Result<PageFile> as_picture(std::string bytes, std::string_view announced) {
    auto type = picture_mime_type(bytes);
    if (type.empty() && announced.contains("svg")) return PageFile{std::move(bytes), "image/svg+xml"};
    if (type.empty()) return fail("Das ist kein Bild");
    if (pixel_count(bytes) == 0 || !is_small_enough(bytes)) return fail("Das Bild ist zu groß");
    return PageFile{std::move(bytes), std::string(type)};
}

// Whether this server's pictures may come from the user's own network, or only from the internet.
Reach nearest_for(const TabRegistry& tabs, const std::string& connection) {
    auto tab = tabs.find(connection);
    if (!tab || !tab->session.is_connected()) return Reach::internet;
    return reach_of(host_of(tab->session.found_at));
}

// Each server has its own queue, so that its pictures do not delay those of other servers.
struct OfOneServer {
    int under_way = 0;
    Semaphore drawings{1};  // one SVG at a time, because each may take seconds
};

struct WebPictures {
    TabRegistry& tabs;
    const Http http;
    Painter& painter;
    std::map<std::string, OfOneServer> servers;  // by connection; "" = pictures that belong to no server
};

Task<PageFile> fetch(WebPictures& pictures, OfOneServer& server, std::string address, Reach nearest) {
    auto answer = CO_TRY(co_await pictures.http(
        {.url = std::move(address),
         .timeout = seconds(20),
         .body_limit = most_bytes,
         .redirects = 3,
         .may_connect = [nearest](const std::string& number) { return reach_of(number) >= nearest; }}));
    if (answer.status != 200) co_return fail("HTTP " + std::to_string(answer.status));
    Runtime& runtime = pictures.tabs.runtime;
    auto file = CO_TRY(co_await runtime.on_pool(
        [&] { return as_picture(std::move(answer.body), answer.header("content-type")); }));
    std::shared_ptr<void> turn;
    if (file.type.contains("svg")) turn = co_await server.drawings.take(runtime);
    co_return co_await pictures.painter.for_page(std::move(file));
}

Task<PageFile> fetch_one_of_few(WebPictures& pictures, std::string address, std::string connection) {
    const Reach nearest = nearest_for(pictures.tabs, connection);
    OfOneServer& server = pictures.servers[connection];
    if (server.under_way >= most_at_once) co_return fail("Zu viele Bilder auf einmal");
    ++server.under_way;
    auto picture = co_await fetch(pictures, server, std::move(address), nearest);
    if (--server.under_way == 0) pictures.servers.erase(connection);
    co_return picture;
}

}  // namespace

void serve_pictures(Router& router, TabRegistry& tabs, Http http, Painter& painter) {
    auto pictures = std::make_shared<WebPictures>(tabs, std::move(http), painter);
    router.serve("kq-picture", [pictures](FileRequest asked) -> Task<PageFile> {
        QUrlQuery query(QUrl(QString::fromStdString(asked.address)));
        auto value = [&](const char* name) {
            return query.queryItemValue(name, QUrl::FullyDecoded).toStdString();
        };
        return fetch_one_of_few(*pictures, value("url"), value("server"));
    });
}

void add_pictures(Program& program) {
    serve_pictures(program.router, program.tabs, program.http, painter_of(program));
}

}  // namespace kq
