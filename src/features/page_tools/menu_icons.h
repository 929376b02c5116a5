#pragma once

#include <map>
#include <string>

#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

// The small pictures beside the entries of menus that the desktop draws.
class MenuIcons {
  public:
    // `sprite` is the text of the pages' file with the built-in icons.
    MenuIcons(Router& router, Runtime& runtime, std::string sprite)
        : router(router), runtime(runtime), sprite(std::move(sprite)) {}

    // What a page has said of an entry: {"iconDataUrl"}, {"iconId", "serverUniqueId"}, {"icon": a name in the
    // sprite}, the first that it has. The answer is a PNG, "" when there is no such icon. An icon of the
    // server that is not there at this time is left out, and there for the next menu.
    boost::asio::awaitable<std::string> find(const Json& entry, const IpcRequest& menu, Time until);

  private:
    boost::asio::awaitable<std::string> from_sprite(std::string name);
    boost::asio::awaitable<std::string> from_url(std::string url);
    boost::asio::awaitable<std::string> from_server(Json wanted, std::string window, Time until);
    void remember(std::string key, const std::string& png);

    Router& router;
    Runtime& runtime;
    const std::string sprite;
    std::map<std::string, std::string> drawn;  // also what cannot be drawn, as ""
};

// Plain parts, for the pool. Their answers are PNGs of at most 16 x 16 points, or "".
std::string draw_sprite_icon(std::string_view sprite, std::string_view name);
std::string draw_url_icon(std::string_view url);

}  // namespace kq
