#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "runtime/local_server.h"

namespace kq {

// The outside video player plays only in pages that have an address on the web. This one has nothing but the
// player in it, and passes on what it and the page of ours that frames it say to each other.
class PlayerPage {
  public:
    // `service` is where the videos lie; `html` is the page, ui/public/player.html.
    PlayerPage(Runtime& runtime, std::string service, std::string html)
        : runtime(runtime), service(std::move(service)), html(std::move(html)) {}

    // Addresses with "{video}" in the place of a video's id: "player" for a frame, "page" for other people.
    Result<Json> places();

  private:
    Runtime& runtime;
    const std::string service, html;
    std::string path;                   // a secret, for whoever else asks on this computer
    std::optional<LocalServer> server;  // from its first use on
};

}  // namespace kq
