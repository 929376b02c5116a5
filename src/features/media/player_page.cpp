/*
 * Gives pages the addresses of the video player, and serves the player's HTML from a small server
 * on this computer. The first call to `places` picks a random path and starts the server; later
 * calls use both again, so the address stays the same.
 */
#include "features/media/player_page.h"

#include "base/services.h"
#include "base/text.h"
#include "ipc/page_rights.h"

namespace kq {

Result<Json> PlayerPage::places() {
    auto players = TRY(service_url(service, "/embed/"));
    if (!server) {
        path = "/" + random_hex(32);
        LocalAnswer page{
            .headers = {{"content-type", "text/html; charset=utf-8"},
                        {"content-security-policy",
                         "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; "
                         "frame-src " +
                             players + "; frame-ancestors " + std::string(own_origin)}},
            .body = html};
        // Port 0 lets the system choose a free port. If listening fails, `server` stays empty, and
        // the next call tries again with a new path.
        server = TRY(LocalServer::listen(
            runtime, 0,
            [page, expected = path](LocalRequest request) -> Task<LocalAnswer> {
                co_return request.path() == expected ? page : LocalAnswer{.status = 404};
            },
            LocalServer::takes_no_body));
    }
    auto origin = "http://127.0.0.1:" + std::to_string(server->port());
    return Json{
        {"player", origin + path + "#" + players + "{video}?enablejsapi=1&autoplay=1&rel=0&origin=" + origin},
        {"page", service + "/watch?v={video}"}};
}

}  // namespace kq
