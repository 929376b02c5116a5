#pragma once

#include "features/shell/application_requests.h"
#include "features/shell/page_commands.h"

namespace kq {

// The program among the user's other programs: how it starts, is called again and ends, and what its pages
// ask of the desktop.
class Shell {
  public:
    Shell(Router& router, Windows& windows, std::string browser_version);

    // Opens the windows. Started at login it may stay in the tray.
    Task<> start(std::vector<std::string> arguments);
    void start_again(
        const std::vector<std::string>& arguments);  // a second start has handed over to this one

    void follow_window_event(const WindowEvent& event);

  private:
    Windows& windows;
    ConnectLinks links;

  public:
    Quit quit;
    PageCommands page_commands;
};

}  // namespace kq
