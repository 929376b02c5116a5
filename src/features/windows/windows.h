#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/state_by_type.h"
#include "desktop/desktop.h"
#include "features/windows/window_kinds.h"
#include "ipc/router.h"
#include "runtime/changes.h"
#include "runtime/runtime.h"
#include "runtime/values_by_owner.h"

namespace kq {

struct TabRegistry;

// The windows of the program and what they share. A window's label is "main", the label of its kind, or
// "channel-video-" and a number. Runtime thread only.
struct Windows {
    Runtime& runtime;
    Desktop& desktop;
    Events& events;
    const TabRegistry& tabs;
    fs::path data_dir;
    Router& router;

    std::set<std::string> open;                      // labels of windows that are open or about to open
    std::map<std::string, std::string> connections;  // label to the tab that the window was opened for
    // The translation keys of window titles, by window label. Titles that are not translated have none.
    std::map<std::string, std::string> title_keys;
    bool light_scheme = false;
    std::string theme_background;  // "" without a theme; then `theme_menus` is empty, too
    std::optional<MenuColors> theme_menus;
    bool has_tray_icon = false;
    Signal tray_icon_came{runtime};
    std::shared_ptr<PageDoor> door = std::make_shared<PageDoor>();  // answers the requests of our own pages
    PageWorld pages() const;                                        // the rights of our own pages

    // Adds a kind of window. Each feature adds its own.
    void add(WindowKind kind);
    const WindowKind* find_kind(std::string_view label) const;  // nullptr when there is none
    // Whether the window shows one of our own pages, which handles the user's keys. Returns false for windows
    // of plugins and web sites, and for windows that only show a video.
    bool has_own_page(std::string_view label) const;
    std::map<std::string, WindowKind, std::less<>> kinds;  // by label

    // Registers a callback for window events. At each event, `Windows` first updates its own data. Then it
    // calls the callbacks in the order in which they were registered.
    void follow(std::function<void(const WindowEvent&)> hook) { followers.push_back(std::move(hook)); }
    std::vector<std::function<void(const WindowEvent&)>> followers;

    // Registers a callback for events of tray icons: the program's own, and those of pages.
    void follow_trays(std::function<void(const TrayEvent&)> hook) {
        tray_followers.push_back(std::move(hook));
    }
    std::vector<std::function<void(const TrayEvent&)>> tray_followers;

    // Each window has two scopes: `window` ends when the window closes, and `page` ends when its page is
    // gone. The page may be gone earlier, because it has crashed, was reloaded, or was replaced by another
    // page. If there is no window with this label, both scopes have ended.
    struct Scopes {
        Scope window, page;
    };
    Scopes& scopes(const std::string& label) { return open.contains(label) ? scopes_of_open[label] : ended; }
    std::map<std::string, Scopes> scopes_of_open;
    Scopes ended = {Scope::ended(), Scope::ended()};

    Changes language;  // reports when the language of the program has changed

    // Pages that show a password field, or a question on which the user's safety depends. For a question, the
    // value is the label of the page's window, and no plugin's window may cover that window. For a password
    // field, the value is "": plugins may cover the page, but must not take the keyboard focus from it.
    Changes questions_changed;
    ValuesByOwner<std::string> protected_questions{[this] { questions_changed.tell(); }};
    bool has_protected_question() const { return !protected_questions.all().empty(); }
    boost::asio::awaitable<void> wait_for_protected_questions();

    // Returns the data of the type `State` that a feature stores about its windows. There is one object for
    // each type.
    template <class State>
    State& of() {
        return seats.of<State>();
    }
    StateByType seats;
};

// Updates the data about the window, and passes the event to the callbacks that were registered with
// `follow`. Call this exactly once for each event of a window.
void handle_window_event(Windows& windows, const WindowEvent& event);

// How to open a window of a kind, or what to change if it is open already.
struct WindowRequest {
    const WindowKind& kind;
    std::string route;
    std::string title_key;   // the key of a translated text
    std::string title = {};  // in place of `title_key`: a name, which is not translated
    // id of the window's tab; "" = no tab, nullopt = keep the present tab
    std::optional<std::string> connection = {};
    // the new size if the window is already open; a new window has the size of its kind
    std::optional<Size> size_if_open = {};
    bool owned_by_main = false;
    bool hidden = false;
    // whether the window gets the keyboard focus when it opens or comes to the front
    bool takes_focus = true;
    bool only_closable = false;  // neither to be minimised nor to be maximised
    // called when the window closes; not used if the window was already open before this request
    std::function<void()> at_end = {};
};

// Makes a request to open a window of the kind `label`, with the title of that kind. Without a `route`, the
// route is the label.
WindowRequest window_request(const Windows& windows, std::string_view label, std::string route = "");

// Opens the window of this kind. If it is already open, it shows the new route and comes to the front. Two
// requests at the same time open only one window.
Task<> open_window(Windows& windows, WindowRequest request);

// Returns the state of the window with this label. If there is no such window, returns nullopt and reserves
// the label for the caller. The caller must then open the window at once. Otherwise the next caller also gets
// the label, and both open a window.
boost::asio::awaitable<std::optional<WindowState>> find_or_reserve(Windows& windows, std::string label);

void bring_to_front(Windows& windows, std::string label);

Position centred(const Screen& screen, Size size);

// Sends an event to one window only.
void send_to_window(Windows& windows, std::string label, std::string channel, Json argument);

// The id of the tab that the window was opened for. This function and the next two return "" if there is no
// such tab.
std::string bound_connection(const Windows& windows, const std::string& label);
// Returns the id of the tab that the request names. If it names none, returns the tab of the window that has
// sent the request.
std::string connection_of_request(const Windows& windows, const IpcRequest& request);
// Returns the id of the tab for a new window: the result of `connection_of_request`, or else the active tab.
std::string connection_for_window(const Windows& windows, const IpcRequest& request);

void retitle_windows(Windows& windows);                       // call this after the language has changed
void set_color_scheme(Windows& windows, const Json& wanted);  // {scheme, colors}
Task<Json> resize_window(Windows& windows, std::string label, Json payload);
// Returns the background colour that a window has until its page has drawn something. With a theme, this is
// the theme's colour. Without a theme, it is a fixed colour in the light scheme, and `usual` in the dark
// scheme.
std::string scheme_background(const Windows& windows, std::string_view usual = "#1f2329");

// Adds the handler for the request "app:open-dialog-window". Each request opens one window. The window's
// label is "dialog-" and the request's member "view".
void add_dialog_request(Windows& windows);
// Returns a parameter from a request "app:open-dialog-window": the member `key` of its "params".
std::string dialog_parameter(const IpcRequest& request, std::string_view key);

// Registers the handlers for the requests about windows that all our pages can send.
void add_window_requests(Router& router, Windows& windows);

}  // namespace kq
