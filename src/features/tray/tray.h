#pragma once

#include "features/lifetime/quit.h"
#include "features/tray/tray_picture.h"
#include "ipc/router.h"

namespace kq {

// The state of the program that the tray icon, its tooltip and its menu show.
struct TrayState {
    // id of the tab that the menu controls: the active tab, or else the first one that is connected or
    // connecting
    std::string connection;
    std::string name;      // of the tab's server
    std::string heard_on;  // the server that hears the microphone, if it is not the server of the menu's tab
    std::vector<std::string> shown;  // screens, windows and cameras that others see, on all servers
    bool connected = false;          // also while connecting
    std::string on_its_way;  // while connecting: translation key of the status, like "connection.connecting"
    bool away = false;
    bool mic_muted = false;  // on every tab
    bool speaker_muted = false;
    bool opens_with_sound = false;    // turning the speakers on also opens the microphone
    bool has_other_tabs = false;      // there are more tabs than the one that the menu controls
    bool on_several_servers = false;  // more than one tab is connected
    bool talking = false;
    bool main_window_visible = false;
    std::string language;
    std::string talk_colour;
    bool operator==(const TrayState&) const = default;
};

TrayIconKind tray_icon_kind(const TrayState& state);
std::string build_tray_tooltip(const TrayState& state);
// The id of a menu item contains the action and the connection, like "tray:mic on CONNECTION". So a click
// does what the menu has shown, even if the state has changed since then.
std::vector<MenuItem> build_tray_menu(const TrayState& state);

// The program's tray icon in the desktop's panel. The panel may start later than the program, and may
// disappear. While there is no panel, `windows.has_tray_icon` is false, and a main window that was hidden in
// the tray is shown again.
class TrayControl {
  public:
    TrayControl(Router& router, TabRegistry& tabs, Windows& windows, Quit& quit);
    TrayControl(const TrayControl&) = delete;

    void follow_tray_event(const TrayEvent& event);

    Task<> run_tray_refresh(std::string icon_png);  // updates the tray icon until the program ends

  private:
    TrayState capture_tray_state() const;
    void handle_tray_menu_event(std::string_view item);
    void ask(std::string channel, Json payload);
    void follow_panel(bool is_there);

    Router& router;
    TabRegistry& tabs;
    Windows& windows;
    Quit& quit;
    std::string talk_colour = normalize_talk_colour("");
    bool main_window_visible = false;
    // Whether the main window is visible only because the tray icon has disappeared. Such a window is hidden
    // again when the icon is back, unless the user has focused it.
    bool shown_for_lost_icon = false;
    Signal change;  // something has changed that the tray may show
    std::optional<Time> panel_gone;
};

}  // namespace kq
