#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "ipc/events.h"
#include "ipc/page_rights.h"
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
    std::string label;  // the window's unique name, like "settings"
    PageWorld world;    // what its page may do
    std::string page;   // an address, whole or within the world's origin: "index.html#/settings"
    std::string title;
    Size size;
    Size minimum_size;
    std::optional<Position> position;  // of the outer frame; none = the window manager decides
    std::string background;            // "#rrggbbaa" makes the window translucent
    bool native_frame = false;
    bool visible = true;
    bool takes_focus = true;  // when the window appears
    bool maximizable = true;
    bool minimizable = true;
    bool resizable = true;     // by the user
    std::string owner;         // label of the window it belongs to; empty = none
    bool stays_awake = false;  // its page is not slowed down while it is hidden
    bool comes_back = true;    // its page is loaded again when it has died

    // If set, the page may open `kq.popouts` with window.open and write into the new window. That window is
    // made with these options, and with a number after the label.
    std::shared_ptr<const WindowOptions> popouts;
};

struct WindowState {
    bool visible = false;
    bool focused = false;
    bool minimized = false;
    bool maximized = false;
    bool fullscreen = false;
    bool always_on_top = false;
    std::string title;
    Position position;  // of the outer frame
    Size outer_size;
    Position inner_position;  // of the page
    Size size;
    double scale = 1;     // physical pixels per logical pixel
    std::string address;  // of the page
    std::string route;    // what follows "#" in the address
    bool operator==(const WindowState&) const = default;
};

struct WindowEvent {
    static constexpr const char *by_user = "by user", *by_others = "by others";
    enum class Kind {
        resized,
        moved,
        shown,
        hidden,  // but not when it is minimised
        focused,
        lost_focus,
        close_requested,  // only for windows with keep_on_close; all others close by themselves
        destroyed,        // comes exactly once; text = "by user" when the user has closed the window
        page_begun,       // a new page has begun, also after a reload: the old one is gone
        page_loaded,      // the page shows something; also after a reload
        page_died,   // the page crashed, hangs or is empty; text = "by others" if others held up the program
        page_stuck,  // the page reacts, but the user waits in vain for it to be painted
        page_held_up,   // our pages have to wait: one from outside keeps the whole program busy
        title_changed,  // text = the page's title, "" when it has none
        popout_opened,  // `window` is the new one
        link_preview,   // text = an outside address that the user wants to see within the program
    };
    Kind kind;
    std::string window;
    std::string text;
};

// Colours of the menus and dialogs that belong to a window.
struct MenuColors {
    std::string background, text, muted, highlight, on_highlight;
    bool operator==(const MenuColors&) const = default;
};

// Changes to a window. Members without a value change nothing. If the window does not exist, nothing happens.
struct WindowChange {
    std::optional<std::string> title;
    std::optional<Size> size;
    std::optional<Size> minimum_size;
    std::optional<Position> position;
    std::optional<std::string> background;
    // The colours of menus count only together with `background`. If they are missing, the background's
    // lightness decides.
    std::optional<MenuColors> menus;
    std::optional<std::string> route;  // set as the hash of the page's address; the page is not loaded again
    std::optional<std::string> address;  // loads this address, even if the page shows it already
    std::optional<bool> visible;
    std::optional<bool> minimized;
    std::optional<bool> maximized;
    std::optional<bool> fullscreen;
    std::optional<bool> always_on_top;
    std::optional<bool> keep_on_close;  // the user's close request only becomes an event
    bool quietly = false;               // it becomes visible without taking the focus
    bool raise = false;                 // comes to the front without taking the focus
    bool focus = false;                 // comes to the front and takes the focus; a dead page is loaded again
    bool close = false;                 // as if the user had closed it: keep_on_close counts
    bool attention = false;             // flashes in the taskbar until it has the focus
    // Lets the pointer drag the window from now on. To resize it by its edges, the user needs no such
    // request.
    bool start_move = false;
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
    enum class Kind { open, open_several, save, folder, several_folders };
    Kind kind = Kind::open;
    std::string window;  // the window it belongs to
    std::string title;
    // The dialog begins with this folder or file; a name alone is suggested in the last folder.
    std::string start;
    std::vector<FileFilter> filters;
    bool operator==(const FileDialog&) const = default;
};
struct MessageDialog {
    enum class Kind { info, warning, error };
    Kind kind = Kind::info;
    std::string window;
    std::string title;
    std::string text;
    std::vector<std::string> buttons;  // the last one is also the answer when the dialog is closed
    // The user has not asked for the dialog. A key or click that was meant for something else can only close
    // it, not press one of its buttons.
    bool is_unasked = false;
    bool operator==(const MessageDialog&) const = default;
};

struct Tray {
    std::string icon_png;
    std::string tooltip;
    std::vector<MenuItem> menu;
    bool operator==(const Tray&) const = default;
};

struct Screen {
    std::string name;
    Position position;
    Size size;
    Position work_position;  // without the desktop's panels
    Size work_size;
    double scale = 1;
    bool operator==(const Screen&) const = default;
};

// Windows, dialogs, menus and the system's own programs, behind one interface. Call it from the runtime
// thread: orders are carried out on the thread of the window loop, in the order in which they were given, and
// answers come back to the waiting task.
class Desktop {
  public:
    virtual ~Desktop() = default;

    // Opens a window that does not exist yet; the error text is the system's.
    virtual Task<> open_window(WindowOptions options) = 0;
    // From now on one hidden page of this world is always preloaded, so that the world's next window opens at
    // once.
    virtual void keep_page_ready(PageWorld world) = 0;
    virtual void change_window(std::string label, WindowChange change) = 0;
    virtual void close_window(std::string label) = 0;  // without asking the user
    virtual boost::asio::awaitable<std::optional<WindowState>> window_state(std::string label) = 0;
    virtual boost::asio::awaitable<std::vector<std::string>> window_labels() = 0;
    // Runs a script in the window's page and returns its result; null when it fails, returns nothing, or the
    // page is not from this origin. A busy page may take long to answer.
    virtual boost::asio::awaitable<Json> run_script(std::string label, std::string script,
                                                    std::string origin) = 0;
    // Whether the user sees that a window asks for attention.
    virtual boost::asio::awaitable<bool> shows_attention() = 0;
    // The screen that shows the window, else the main one.
    virtual boost::asio::awaitable<std::optional<Screen>> screen_of(std::string label) = 0;
    virtual boost::asio::awaitable<std::vector<Screen>> screens() = 0;  // the main one first
    virtual boost::asio::awaitable<Position> cursor_position() = 0;

    // Sends an event to all pages whose worlds hear it, or only to the window that the event names.
    virtual void deliver(IpcEvent event) = 0;
    // Whether pages still have many events to process; any thread may call this.
    virtual bool is_behind() const = 0;

    // The chosen paths; none when the dialog was cancelled.
    virtual boost::asio::awaitable<std::vector<std::string>> choose_files(FileDialog dialog) = 0;
    virtual boost::asio::awaitable<std::string> show_message(MessageDialog dialog) = 0;  // the chosen button
    // Closes the window's open messages; their answer is "".
    virtual void take_back_messages(std::string window) = 0;
    // Asks the user for a text, which begins as `text`. None when the user cancels. The dialog has two
    // buttons.
    virtual boost::asio::awaitable<std::optional<std::string>> ask_for_text(MessageDialog dialog,
                                                                            std::string text) = 0;
    // Shows a menu at a position in the window's page; the id of the chosen item, none when it was closed.
    virtual boost::asio::awaitable<std::optional<std::string>> popup_menu(std::string window,
                                                                          std::vector<MenuItem> items,
                                                                          Position position) = 0;
    // Shows an icon in the desktop's panel or changes it; without a `tray` removes it. Returns false when the
    // desktop has no place for icons. The name of the program's own icon is "".
    virtual boost::asio::awaitable<bool> set_tray(std::string name, std::optional<Tray> tray) = 0;
    // Copies a text to the clipboard. Once this is done, other programs can paste it, even if windows close
    // then.
    virtual boost::asio::awaitable<void> copy_text(std::string text) = 0;
    // Opens an address with the system's default program. Callers must have checked the address.
    virtual void open_with_system(std::string address) = 0;
    // Fails if the system has no program that opens folders.
    virtual Task<> open_folder(std::string folder) = 0;

    // Uses the activation token that the desktop gave to a later start of the program, so that a window of
    // this process may come to the front.
    virtual void use_activation(std::string token) = 0;

    virtual void quit() = 0;  // closes all windows without asking and ends the window loop with code 0
};

struct TrayEvent {
    enum class Kind { clicked, double_clicked, item_chosen };
    Kind kind;
    std::string item;
    std::string tray;  // the icon's name
};

// What the desktop reports; the functions are called on the runtime thread.
struct DesktopCallbacks {
    std::function<void(WindowEvent)> window_event;
    std::function<void(TrayEvent)> tray_event;
    // The system asks the program to end. If it has to ask a second time, the program ends at once.
    std::function<void()> end_wanted;
};

}  // namespace kq
