#pragma once

#include <map>
#include <set>
#include <string>

#include "features/lifetime/connect_links.h"
#include "features/page_tools/page_objects.h"
#include "features/windows/windows.h"

namespace kq {

// Commands by which a page uses the desktop directly, without a request to one of the program's features:
// `kq.shell(command, arguments)`, with a command like "plugin:window|minimize". Sizes and positions are in
// logical pixels.
class PageCommands {
  public:
    PageCommands(Windows& windows, const ConnectLinks& links, Painter& painter);

    // Commands that nobody has added are refused: "Command <name> not allowed by ACL".
    Task<Json> call(std::string window, std::string command, Json arguments);

    // Handles events of tray icons that pages have made.
    void follow_tray_event(const TrayEvent& event) { objects.follow_tray_event(event); }

  private:
    using Work = PageObjects::Work;
    void add(std::string command, Work work);
    void add_app_commands();
    void add_event_commands();
    void add_window_commands();
    void add_dialog_commands();
    void add_path_commands();
    void add_page_commands();
    // Sends an event to all pages that listen to it, or only to the page in the window `target`.
    void tell_listeners(const std::string& event, const Json& payload, const std::string& target = "");

    void forget_page(const std::string& window);

    struct Listener {
        std::string window;
        std::string event;
    };

    Windows& windows;
    const ConnectLinks& links;
    PageObjects objects;
    std::map<std::string, Work> commands;
    std::set<std::string> pages;                 // windows whose pages have called a command
    std::map<std::int64_t, Listener> listeners;  // for events between pages
    std::int64_t last_listener = 0;
};

}  // namespace kq
