/*
 * Shows a native menu for a page and answers with the id of the chosen entry. MenuReader turns the
 * JSON entries into MenuItems, submenus included, and fetches their icons through MenuIcons. The
 * finished list then goes to the Desktop, and the request waits for the user's choice.
 */
#include "features/page_tools/menu_requests.h"

#include "features/page_tools/menu_icons.h"

namespace kq {
namespace {

constexpr milliseconds icon_patience(250);  // after this time a menu opens, even if some icons are not ready

struct MenuReader {
    MenuIcons& icons;
    const IpcRequest& request;
    // One deadline for the whole menu with its submenus, so slow icons share the 250 ms instead of
    // adding up.
    Time until;

    boost::asio::awaitable<std::vector<MenuItem>> read(const Json& owner, std::string_view key) {
        std::vector<MenuItem> items;
        const Json* list = member(owner, key);
        if (!list || !list->is_array()) co_return items;
        for (const Json& entry : *list) {
            auto type = text_at(entry, "type");
            MenuItem item{.id = text_at(entry, "id"),
                          .label = text_at(entry, "label"),
                          .separator = type == "separator",
                          .enabled = flag_at(entry, "enabled", true)};
            // Entries without a label are dropped, unless they are separators.
            if (item.label.empty() && !item.separator) continue;
            if (item.separator) {
                items.push_back({.separator = true});
                continue;
            }
            item.icon_png = co_await icons.find(entry, request, until);
            item.submenu = co_await read(entry, "submenu");
            // An entry that opens a submenu loses its id, so it cannot be an answer itself. If the
            // submenu ends up empty, the entry stays an ordinary one and keeps its id.
            if (!item.submenu.empty())
                item.id.clear();
            else if (type == "checkbox")
                item.checked = flag_at(entry, "checked");
            items.push_back(std::move(item));
        }
        co_return items;
    }
};

Task<Json> show_menu(MenuIcons& icons, Runtime& runtime, Desktop& desktop, const IpcRequest& request) {
    Position position{number_at(request.payload, "x").value_or(0),
                      number_at(request.payload, "y").value_or(0)};
    MenuReader reader{icons, request, runtime.now() + icon_patience};
    auto items = co_await reader.read(request.payload, "items");
    if (items.empty()) co_return nullptr;
    auto chosen = co_await desktop.popup_menu(request.window, std::move(items), position);
    // Closing the menu and choosing an entry without an id both answer null.
    co_return chosen && !chosen->empty() ? Json(*chosen) : Json();
}

}  // namespace

void add_menu_requests(Router& router, Runtime& runtime, Desktop& desktop, Painter& painter,
                       std::string sprite) {
    // The handler shares ownership of the icons, so the cache lasts from one menu to the next.
    auto icons = std::make_shared<MenuIcons>(router, runtime, painter, std::move(sprite));
    router.add("context-menu:show", [=, &runtime, &desktop](IpcRequest& request) {
        return show_menu(*icons, runtime, desktop, request);
    });
}

}  // namespace kq
