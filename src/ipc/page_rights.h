#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/files.h"
#include "ipc/router.h"

namespace kq {

// Functions that answer the requests of pages. They run on the runtime thread, and must call `answer` exactly
// once on that thread.
struct PageDoor {
    using Answer = std::function<void(Result<Json>)>;
    using FileAnswer = std::function<void(Result<PageFile>)>;

    std::function<void(IpcRequest request, Answer answer)> request;  // answers kq.ipc(channel, payload)
    std::function<void(IpcRequest command, Answer answer)> command;  // answers kq.shell(command, arguments)
    // Loads a file whose URL has one of the program's own schemes, see desktop/qt/schemes.cpp.
    std::function<void(FileRequest request, FileAnswer answer)> file;
};

// What the browser lets a page do. No page can record the microphone or the screen, or find out where the
// user is. Only the program itself records, so that the user can see and stop it.
struct PageGrants {
    bool notices = false;  // show notifications on the desktop
    bool camera = false;
    bool clipboard = false;  // write to the clipboard
    bool full_screen = false;
    bool sound = false;     // play sound before the user has clicked on the page
    bool pictures = false;  // load pictures that the user chooses in a dialog
    bool operator==(const PageGrants&) const = default;
};

// Called on the runtime thread if a page requests a URL that it may not load, or wants to open a URL in a new
// window.
using OpenLink = std::function<void(std::string window, std::string address)>;

// The rights of a page, called its "world". Code that opens a window must choose a world for the window's
// page. The page can do only what its world allows.
struct PageWorld {
    std::string name;  // for the log and for functions that handle requests; like "plugin demo"
    // The web origin for which these rights are valid, like "http://demo.localhost:8123". While a window
    // shows a page from another origin, that page cannot send requests or receive events. Empty = the window
    // may show pages from anywhere, and none of them can send requests or receive events.
    std::string origin;
    // The folder in which the browser stores the data of these pages, like cookies. Several `PageWorld`s may
    // use the same folder. Empty = the data are only kept in memory.
    std::string data_folder;
    PageGrants grants;
    // The title of dialogs in which the user chooses files for the page or saves files from it, like "Plugin
    // Demo". Empty = the page must not open such dialogs.
    std::string file_dialog_title;
    // When a page starts a download, a dialog asks the user where to save the file. The program calls this
    // function first, and opens the dialog when the function's task has finished. So the task can delay the
    // dialog until it may take the keyboard focus. Not set = the dialog opens at once. Runs on the runtime
    // thread.
    std::function<boost::asio::awaitable<void>()> wait_for_dialog;
    // The icon for the windows and dialogs of these pages, like "/brand/plugin-128.png". With this icon, the
    // desktop shows them as windows of another program. So a plugin cannot use a window title to pretend that
    // its window is ours. Empty = our own icon.
    std::string icon;
    std::string script;  // runs before the scripts of each page, but not in frames
    // Called when a page from `origin` calls JavaScript's `prompt()`. The returned text is the result of
    // `prompt()`. Runs on the main thread, and all pages wait until it has finished.
    std::function<std::string(const std::string& question)> answer_prompt;
    bool logs = false;  // write the console messages to the log; those of our own pages are always written
    // Receives the pages' console messages: those of their scripts, and the browser's own messages about
    // scripts. If this function is set, they are not written to the log. Runs on the main thread.
    std::function<void(std::string text, std::string script)> hears_console;
    std::shared_ptr<const PageDoor> door;
    // Returns whether the pages receive the events of this channel. Runs on the main thread.
    std::function<bool(const std::string& channel)> hears;

    // Whether the main frame may load this URL. Not set = every URL of the origin. Called on the main thread
    // before each navigation and each redirect.
    std::function<bool(const std::string& address)> may_load;
    // Whether these pages may load this URL, as a whole page or as a part of one, like a frame, a picture or
    // a socket. `asker` is the origin of the page or frame that requests it. Not set = every URL.
    std::function<bool(const std::string& address, const std::string& asker)> may_fetch;
    OpenLink open_link;
};

inline constexpr std::string_view own_origin = "kq://app";

// Returns the folder in which the browser stores the data of our own pages.
inline std::string own_data_folder(const fs::path& data_dir) {
    return data_dir / "pages";
}

// These functions return the rights of the pages in the program's own windows. The rights of plugins are in
// features/plugins/permissions.cpp.

// Our own pages may send all requests.
PageWorld own_pages(const fs::path& data_dir, std::shared_ptr<const PageDoor> door, OpenLink open_link);
PageWorld main_page(PageWorld own);
// for a pop-out window, whose content is written by the scripts of the main window's page
PageWorld popout_page(const fs::path& data_dir);
// for the preview, which shows pages from the internet inside the program
PageWorld preview_page(const fs::path& data_dir, OpenLink open_link);

// Whether two pages have the same rights. For that, their names, their origins, their data folders, the
// things that the browser lets them do, and the functions that answer their requests must be the same.
inline bool has_same_rights(const PageWorld& one, const PageWorld& other) {
    return one.name == other.name && one.origin == other.origin && one.data_folder == other.data_folder &&
           one.grants == other.grants && one.door == other.door;
}

// Whether a page with these rights is one of the program's own pages, and not a plugin's page or a web page.
// The program trusts its own pages. For example, if a page blocks the whole browser, the program assumes that
// it is not one of its own.
inline bool is_ours(const PageWorld& world) {
    return world.origin == own_origin;
}

}  // namespace kq
