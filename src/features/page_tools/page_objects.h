#pragma once

#include <QImage>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "features/pictures/painter.h"
#include "features/windows/windows.h"

namespace kq {

// Objects that pages create by commands and then name by a number, the "rid": pictures, menus, menu entries
// and tray icons. Each object belongs to the page that created it, and is deleted together with the page.
class PageObjects {
  public:
    using Work = std::function<Task<Json>(const std::string& window, const Json& arguments)>;
    using Tell = std::function<void(std::string window, std::string event, Json payload)>;

    // `tell` sends events to pages: "menu:chosen" when the user has chosen a menu entry, and "tray:clicked"
    // when the user has clicked a tray icon.
    PageObjects(Windows& windows, Painter& painter, Tell tell)
        : windows(windows), painter(painter), tell(std::move(tell)) {}

    void add_commands(const std::function<void(std::string command, Work work)>& add);
    void forget_page(const std::string& window);
    void follow_tray_event(const TrayEvent& event);

  private:
    using Number = std::int64_t;
    struct Picture {
        std::string window;
        QImage image;
    };
    // A menu, or one entry of it.
    struct Entry {
        std::string window;
        std::string kind;  // "Menu", "Submenu", "MenuItem", "Check", "Icon", "Predefined"
        std::string id;
        MenuItem look;
        std::string keys;  // "Ctrl+S", shown beside the text
        std::vector<Number> entries;
    };
    struct PanelIcon {
        std::string window;
        std::string id;
        Tray look;
        Number menu = 0;
        bool visible = true;
    };

    void add_picture_commands(const std::function<void(std::string command, Work work)>& add);
    void add_menu_commands(const std::function<void(std::string command, Work work)>& add);
    void add_tray_commands(const std::function<void(std::string command, Work work)>& add);

    Task<Json> add_picture(std::string window, std::string file);
    Result<Json> keep_picture(const std::string& window, QImage image);
    Result<std::string> picture_png(const std::string& window, const Json& arguments);
    Result<> put_entries(const std::string& window, const Json& arguments, std::size_t place);
    Result<> check_object_limit() const;
    bool holds(Number outer, Number inner) const;
    Json reference(Number number) const;  // [rid, id, kind]
    std::vector<MenuItem> menu_items(Number menu) const;
    Json choose(Number entry);
    void show(const PanelIcon& icon, Number number);
    void show_icons();  // updates all tray icons, because a menu may have changed

    Windows& windows;
    Painter& painter;
    const Tell tell;
    std::map<Number, Picture> pictures;
    std::map<Number, Entry> entries;
    std::map<Number, PanelIcon> icons;
    Number last_number = 0;
};

}  // namespace kq
