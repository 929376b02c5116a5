#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "runtime/local_server.h"

namespace kq {

// The web service's video player works only in pages that have a web address, and our own pages have none. So
// this serves a page on this computer that contains only the player. Our page shows it in a frame, and
// exchanges messages with the player through it.
class PlayerPage {
  public:
    // `service` is the address of the video service; `html` is the page ui/public/player.html.
    PlayerPage(Runtime& runtime, std::string service, std::string html)
        : runtime(runtime), service(std::move(service)), html(std::move(html)) {}

    // Two addresses with "{video}" in place of a video's id: "player" for a frame in our pages, "page" as a
    // link for other people.
    Result<Json> places();

  private:
    Runtime& runtime;
    const std::string service, html;
    std::string path;                   // secret, so that nothing else on this computer can load the page
    std::optional<LocalServer> server;  // created at its first use
};

}  // namespace kq
