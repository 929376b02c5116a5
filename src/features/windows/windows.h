#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/seats.h"
#include "desktop/desktop.h"
#include "features/windows/window_kinds.h"
#include "ipc/router.h"
#include "runtime/changes.h"
#include "runtime/runtime.h"
#include "runtime/wishes.h"

namespace kq {

struct TabRegistry;

// The windows of the program and what they share. Each has a label: "main", that of its kind, or
// "channel-video-" and a number. Runtime thread only.
struct Windows {
    Runtime& runtime;
    Desktop& desktop;
    Events& events;
    const TabRegistry& tabs;
    fs::path data_dir;
    Router& router;

    std::set<std::string> open;                      // labels; also of those that are about to open
    std::map<std::string, std::string> connections;  // label to the tab that the window was opened for
    std::map<std::string, std::string> title_keys;   // label to the text that is the title, if it is one
    bool light_scheme = false;
    std::string theme_background;  // "" and none without a theme
    std::optional<MenuColors> theme_menus;
    bool has_tray_icon = false;
    Signal tray_icon_came{runtime};
    std::shared_ptr<PageDoor> door = std::make_shared<PageDoor>();  // of our own pages
    PageWorld pages() const;                                        // what they may do

    // A feature brings its windows.
    void add(WindowKind kind);
    const WindowKind* find_kind(std::string_view label) const;  // nullptr when there is none
    // One of ours, which hears the user's keys: not that of a plugin or a web site, nor a picture alone.
    bool has_own_page(std::string_view label) const;
    std::map<std::string, WindowKind, std::less<>> kinds;  // by label

    // A feature follows what happens to windows. It hears of it after the members above have followed, and
    // after those who have followed before.
    void follow(std::function<void(const WindowEvent&)> hook) { followers.push_back(std::move(hook)); }
    std::vector<std::function<void(const WindowEvent&)>> followers;

    // The same for icons in the desktop's panel, ours and those of pages.
    void follow_trays(std::function<void(const TrayEvent&)> hook) {
        tray_followers.push_back(std::move(hook));
    }
    std::vector<std::function<void(const TrayEvent&)>> tray_followers;

    // The time that a window is open, and that of its page: it ends earlier when the page dies or another one
    // takes its place, be it the same once more. Both have ended when there is no such window.
    struct Scopes {
        Scope window, page;
    };
    Scopes& scopes(const std::string& label) { return open.contains(label) ? scopes_of_open[label] : ended; }
    std::map<std::string, Scopes> scopes_of_open;
    Scopes ended = {Scope::ended(), Scope::ended()};

    Changes language;  // of the texts in windows, menus and the panel

    // Those of ours that ask something which no window of a plugin may cover: somebody's safety hangs on its
    // words. By their pages; labels. "" = he types a password there: that may be covered, but no plugin takes
    // the keyboard meanwhile.
    Changes questions_changed;
    Wishes<std::string> plain_questions{[this] { questions_changed.tell(); }};
    bool has_plain_question() const { return !plain_questions.all().empty(); }
    boost::asio::awaitable<void> answer_to_plain_questions();

    // What the feature behind a window keeps, in a type of its own.
    template <class State>
    State& of() {
        return seats.of<State>();
    }
    Seats seats;
};

// Everything that happens to windows comes by here, once.
void handle_window_event(Windows& windows, const WindowEvent& event);

// What a window of a kind opens with, or what an open one is brought up to date with.
struct WindowRequest {
    const WindowKind& kind;
    std::string route;
    std::string title_key;                       // the title is this text, in whatever language
    std::string title = {};                      // one that names somebody or something; it stays
    std::optional<std::string> connection = {};  // binds the window to this tab, "" to none
    std::optional<Size> size_if_open = {};       // a new window takes the size of its kind
    bool owned_by_main = false;
    bool hidden = false;
    bool takes_focus = true;            // when it comes up
    bool only_closable = false;         // neither to be minimised nor to be maximised
    std::function<void()> at_end = {};  // when a window that was opened for this has gone
};

// The request as it is for most windows: titled by its kind, and the label is the route.
WindowRequest window_request(const Windows& windows, std::string_view label, std::string route = "");

// Opens the window of that kind, or takes the open one to the route and brings it to the front. Two requests
// at once open one window.
Task<> open_window(Windows& windows, WindowRequest request);

// The state of the window with this label. When there is none, the label is reserved, and the caller opens it
// without waiting for anything else: whoever finds the label asks the desktop next.
boost::asio::awaitable<std::optional<WindowState>> find_or_reserve(Windows& windows, std::string label);

void bring_to_front(Windows& windows, std::string label);

Position centred(const Screen& screen, Size size);

// An event for one window only.
void send_to_window(Windows& windows, std::string label, std::string channel, Json argument);

// Ids of tabs; "" when there is none.
std::string bound_connection(const Windows& windows,
                             const std::string& label);  // the window was opened for it
// The one that the request names, else that of the calling window.
std::string connection_of_request(const Windows& windows, const IpcRequest& request);
// The one that a new window is for: that of the request, else the active one.
std::string connection_for_window(const Windows& windows, const IpcRequest& request);

void retitle_windows(Windows& windows);                       // after a change of the language
void set_color_scheme(Windows& windows, const Json& wanted);  // {scheme, colors}
Task<Json> resize_window(Windows& windows, std::string label, Json payload);
// What shows before a page has drawn; a window of a kind has a background of its own in the usual scheme.
std::string scheme_background(const Windows& windows, std::string_view usual = "#1f2329");

// "app:open-dialog-window" opens all whose label begins with "dialog-".
void add_dialog_request(Windows& windows);
std::string dialog_parameter(const IpcRequest& request, std::string_view key);  // of its "params"

// What pages ask about windows, whatever is in them.
void add_window_requests(Router& router, Windows& windows);

}  // namespace kq
