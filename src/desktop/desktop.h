#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "ipc/events.h"
#include "runtime/task.h"

namespace kq {

// Sizes and positions are in logical pixels, colours "#rrggbb".
struct Size {
    double width = 0;
    double height = 0;
    bool operator==(const Size&) const = default;
};
struct Position {
    double x = 0;
    double y = 0;
    bool operator==(const Position&) const = default;
};

struct WindowOptions {
    std::string label;      // "settings"; one window each
    std::string page;       // "index.html#/settings" of our own pages, or an outside address
    bool outside = false;   // an outside address: browser data of its own, no way to the program
    std::string title;
    Size size;
    Size minimum_size;
    std::string background;
    bool native_frame = false;
    bool visible = true;
    bool opens_popouts = false;  // its page may open "popout.html" with window.open
    std::string owner;           // label of the window it belongs to; empty = none
};

struct WindowState {
    bool visible = false;
    bool minimized = false;
    bool maximized = false;
    bool fullscreen = false;
    Position position;  // of the outer frame
    Size size;          // of the page
    std::string route;  // what follows "#" in the page's address
    bool operator==(const WindowState&) const = default;
};

struct WindowEvent {
    enum class Kind {
        resized,
        focused,
        close_requested,  // only of windows with keep_on_close; all others close by themselves
        destroyed,        // exactly once
        page_loaded,      // also after a reload
        page_died,        // the page's process has crashed or hangs for good
        title_changed,    // text = the page's title
        popout_opened,    // text = label of the new window
        outside_link,     // text = an address that does not belong to our pages and was not followed
    };
    Kind kind;
    std::string window;
    std::string text;
};

// What a window may be told. Orders for a window that does not exist do nothing.
struct WindowChange {
    std::optional<std::string> title;
    std::optional<Size> size;
    std::optional<Size> minimum_size;
    std::optional<Position> position;
    std::optional<std::string> background;
    std::optional<std::string> route;  // taken to the page by its hash; the page is not loaded again
    std::optional<bool> visible;
    std::optional<bool> minimized;
    std::optional<bool> maximized;
    std::optional<bool> fullscreen;
    std::optional<bool> always_on_top;
    std::optional<bool> keep_on_close;  // the user's close request only becomes an event
    bool focus = false;
    bool attention = false;      // flashes in the taskbar until it has the focus
    bool end_attention = false;
    bool start_move = false;     // the pointer drags the window from now on
    std::string start_resize;    // an edge: "n", "ne", "e", "se", "s", "sw", "w", "nw"
    bool operator==(const WindowChange&) const = default;
};

struct MenuItem {
    std::string id;  // empty for a separator or a submenu
    std::string label;
    bool separator = false;
    bool enabled = true;
    std::optional<bool> checked;  // with a check mark
    std::string icon_png;         // bytes of a PNG image
    std::vector<MenuItem> submenu;
    bool operator==(const MenuItem&) const = default;
};

struct FileFilter {
    std::string name;
    std::vector<std::string> extensions;
    bool operator==(const FileFilter&) const = default;
};
struct FileDialog {
    std::string window;  // the window it belongs to
    std::string title;
    bool save = false;
    bool several = false;
    std::string file_name;  // suggested when saving
    std::vector<FileFilter> filters;
};

struct Screen {
    Position position;
    Size size;
};

// Windows, dialogs, menus and the system's own programs, behind one interface. Call it from the runtime
// thread: orders are carried out on the thread of the window loop, in the order in which they were given, and
// answers come back to the waiting task.
class Desktop {
  public:
    virtual ~Desktop() = default;

    // Opens a window that does not exist yet; the error text is the system's.
    virtual Task<> open_window(WindowOptions options) = 0;
    virtual void change_window(std::string label, WindowChange change) = 0;
    virtual void close_window(std::string label) = 0;  // without asking
    virtual boost::asio::awaitable<std::optional<WindowState>> window_state(std::string label) = 0;
    virtual boost::asio::awaitable<std::vector<std::string>> window_labels() = 0;
    // The screen that shows the window, else the main one.
    virtual boost::asio::awaitable<std::optional<Screen>> screen_of(std::string label) = 0;

    // Hands an event to our own pages: to all of them, or to the one it names.
    virtual void deliver(IpcEvent event) = 0;

    // The chosen paths; none when the dialog was cancelled.
    virtual boost::asio::awaitable<std::vector<std::string>> choose_files(FileDialog dialog) = 0;
    // Shows a menu at a position in the window's page; the id of the chosen item, none when it was closed.
    virtual boost::asio::awaitable<std::optional<std::string>> popup_menu(std::string window, std::vector<MenuItem> items,
                                                                          Position position) = 0;
    // Opens an address or a folder with the system's default program. Callers have checked what it is.
    virtual void open_with_system(std::string address) = 0;

    virtual void quit() = 0;  // closes all windows without asking and ends the window loop with code 0
};

// What the desktop reports; the functions are called on the runtime thread.
struct DesktopCallbacks {
    std::function<void(WindowEvent)> window_event;
    // A page of ours calls a channel. `answer` is called once.
    std::function<void(std::string window, std::string channel, Json payload, std::function<void(Result<Json>)> answer)>
        page_request;
    // A second start of the program handed over its arguments.
    std::function<void(std::vector<std::string> arguments)> second_start;
};

}  // namespace kq
