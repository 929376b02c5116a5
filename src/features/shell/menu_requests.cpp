/*
 * Answers a page's request for a context menu: the JSON items are read recursively into MenuItems,
 * the desktop shows them, and the id of the chosen item goes back, or null if there is none.
 */
#include "features/shell/application_requests.h"

namespace kq {
namespace {

std::vector<MenuItem> read_items(const Json& owner, std::string_view key) {
    std::vector<MenuItem> items;
    const Json* list = member(owner, key);
    if (!list || !list->is_array()) return items;
    for (const Json& entry : *list) {
        auto type = text_at(entry, "type");
        MenuItem item{.id = text_at(entry, "id"),
                      .label = text_at(entry, "label"),
                      .separator = type == "separator",
                      .enabled = flag_at(entry, "enabled", true),
                      .submenu = read_items(entry, "submenu")};
        if (item.label.empty() && !item.separator) continue;
        // A separator keeps nothing else, so an id, label or submenu sent with it is dropped.
        if (item.separator) item = {.separator = true};
        // An item that opens a submenu loses its id, and its type "checkbox" is ignored.
        if (!item.submenu.empty())
            item.id.clear();
        else if (type == "checkbox")
            item.checked = flag_at(entry, "checked");
        items.push_back(std::move(item));
    }
    return items;
}

}  // namespace

void add_menu_requests(Router& router, Desktop& desktop) {
    router.add("context-menu:show", [&desktop](IpcRequest& request) -> Task<Json> {
        Position position{number_at(request.payload, "x").value_or(0),
                          number_at(request.payload, "y").value_or(0)};
        auto items = read_items(request.payload, "items");
        // A missing, malformed or fully filtered list opens no menu.
        if (items.empty()) co_return nullptr;
        auto chosen = co_await desktop.popup_menu(request.window, std::move(items), position);
        co_return chosen && !chosen->empty() ? Json(*chosen) : Json();
    });
}

}  // namespace kq
