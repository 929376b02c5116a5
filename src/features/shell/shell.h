#pragma once

#include <set>

#include "features/lifetime/application_requests.h"
#include "features/lifetime/lost_page.h"
#include "features/page_tools/file_requests.h"
#include "features/page_tools/page_commands.h"
#include "features/tray/tray.h"

namespace kq {

// The program among the user's other programs: how it starts, is called again and ends, and what its pages
// ask of the desktop.
class Shell {
  public:
    // Adds its requests to the router, and takes what the desktop reports of windows, pages and the system.
    Shell(Router& router, DesktopCallbacks& callbacks, Windows& windows, std::string browser_version);
    Shell(const Shell&) = delete;

    // Opens the windows. Started at login it may stay in the tray.
    Task<> start(std::vector<std::string> arguments);
    // A second start hands over to this one; not when it is about to end.
    bool start_again(const std::vector<std::string>& arguments);
    void leave() { quit.leave(); }  // ends the program without asking
    // Gives the program its place in the desktop's menu, and leads connect links to it.
    Task<> register_with_desktop(std::string icon_png);

    // Shows the icon in the desktop's panel for as long as the program runs.
    Task<> keep_tray_icon(std::string icon_png) { return tray.run_tray_refresh(std::move(icon_png)); }

    // A request that is made in the name of every page that has asked for something and closes or dies, since
    // it can no longer say so.
    void add_farewell(std::string channel) { farewells.push_back(std::move(channel)); }
    // What silences the user when the page is gone that he would do it with.
    void set_microphone_switch(std::function<void()> close) { lost_page.close_microphone = std::move(close); }

  private:
    boost::asio::awaitable<bool> find_tray();
    void follow_window_event(const WindowEvent& event);

    Router& router;
    Windows& windows;
    ConnectLinks links;
    Quit quit;
    TrayControl tray;
    LostPage lost_page;
    PageCommands page_commands;
    std::vector<std::string> farewells;
    std::set<std::string> askers;  // windows
};

}  // namespace kq
