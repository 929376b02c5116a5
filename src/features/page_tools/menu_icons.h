#pragma once

#include <map>
#include <string>

#include "features/pictures/painter.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

// The small pictures beside the entries of menus that the desktop draws.
class MenuIcons {
  public:
    // `sprite` is the text of the pages' file with the built-in icons.
    MenuIcons(Router& router, Runtime& runtime, Painter& painter, std::string sprite)
        : router(router), runtime(runtime), painter(painter), sprite(std::move(sprite)) {}

    // Finds the icon for an entry of a menu. The page names the icon as {"iconDataUrl"}, {"iconId",
    // "serverUniqueId"} or {"icon": a name in the sprite}. If an entry has several of these, the first one
    // counts. Returns a PNG, "" = there is no such icon. An icon that is not ready by `until` is left out,
    // and cached for the next menu.
    boost::asio::awaitable<std::string> find(const Json& entry, const IpcRequest& menu, Time until);

  private:
    boost::asio::awaitable<std::string> from_sprite(std::string name);
    Task<std::string> from_url(std::string url);
    Task<std::string> from_server(Json wanted, std::string window);
    boost::asio::awaitable<std::string> in_time(Task<std::string> icon, Time until);
    void remember(std::string key, const std::string& png);

    Router& router;
    Runtime& runtime;
    Painter& painter;
    const std::string sprite;
    std::map<std::string, std::string> drawn;  // finished icons; "" = the icon cannot be drawn
};

// Two functions that draw an icon. They return a PNG of at most 16 x 16 pixels, or "" if the icon cannot be
// drawn. Call `draw_sprite_icon` on the thread pool.
std::string draw_sprite_icon(std::string_view sprite, std::string_view name);
Task<std::string> draw_url_icon(Runtime& runtime, Painter& painter, std::string url);

}  // namespace kq
