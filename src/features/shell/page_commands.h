#pragma once

#include <map>
#include <string>

#include "features/shell/connect_links.h"
#include "features/windows/windows.h"

namespace kq {

// What a page may ask of the desktop by itself, without a channel of the program: `kq.shell(command,
// arguments)` with a command such as "plugin:window|minimize". Sizes and positions are in logical pixels.
class PageCommands {
  public:
    PageCommands(Windows& windows, const ConnectLinks& links);

    // Commands that are not in the table are refused: "Command <name> not allowed by ACL".
    Task<Json> call(std::string window, std::string command, Json arguments);

    void follow_window_event(const WindowEvent& event);

  private:
    using Work = std::function<Task<Json>(const std::string& window, const Json& arguments)>;
    void add(std::string command, Work work);
    void add_app_commands();
    void add_event_commands();
    void add_window_commands();
    void add_dialog_commands();

    struct Listener {
        std::string window;
        std::string event;
    };

    Windows& windows;
    const ConnectLinks& links;
    std::map<std::string, Work> commands;
    std::map<std::int64_t, Listener> listeners;  // of the events that pages send each other
    std::int64_t last_listener = 0;
};

}  // namespace kq
