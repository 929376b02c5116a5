#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/files.h"
#include "ipc/router.h"

namespace kq {

// The functions that answer the requests of pages. They are called on the runtime thread, and each `answer`
// is called once on that thread.
struct PageDoor {
    using Answer = std::function<void(Result<Json>)>;
    using FileAnswer = std::function<void(Result<PageFile>)>;

    std::function<void(IpcRequest request, Answer answer)> request;  // answers kq.ipc(channel, payload)
    std::function<void(IpcRequest command, Answer answer)> command;  // answers kq.shell(command, arguments)
    // Loads a file whose address has one of the program's own schemes, see desktop/qt/schemes.cpp.
    std::function<void(FileRequest request, FileAnswer answer)> file;
};

// What the browser allows a page to do. No page can record the microphone or the screen, or learn where the
// user is: only the program itself records, so that the user sees it and can stop it.
struct PageGrants {
    bool notices = false;  // notifications on the desktop
    bool camera = false;
    bool clipboard = false;  // writing to the clipboard
    bool full_screen = false;
    bool sound = false;     // playing sound without a click before
    bool pictures = false;  // loading pictures that the user picks in a dialog
    bool operator==(const PageGrants&) const = default;
};

// Called on the runtime thread when a page wants an address that it must not load, or one in a new window.
using OpenLink = std::function<void(std::string window, std::string address)>;

// The rights of a page. Code that opens a window chooses one of these worlds for its page. A page must not do
// anything that its world does not name.
struct PageWorld {
    std::string name;  // for the log, and for the handlers of requests: "plugin demo"
    // "http://demo.localhost:8123": the page can make requests and gets events only while the window shows a
    // page of this origin. Empty = the window shows pages from anywhere, without requests and events.
    std::string origin;
    std::string data_folder;  // of the browser's storage; several worlds may share it. Empty = only in memory
    PageGrants grants;
    // The title of the dialogs in which the user picks files for the page, or saves files from it: "Plugin
    // Demo". Empty = the page may have no such dialogs.
    std::string asks_as;
    // Waits until such a dialog may open without the user's request, because it takes the keyboard. Not set =
    // it may open at once. Runs on the runtime thread.
    std::function<boost::asio::awaitable<void>()> may_ask;
    // The icon of its windows and dialogs: "/brand/plugin-128.png". The desktop then treats them as windows
    // of another program, whatever their titles say. Empty = our icon.
    std::string icon;
    std::string script;  // a script that runs before those of its pages, but not in frames
    // Answers `prompt()` in a page of the origin. It runs on the thread of the window loop, and until it is
    // done this page and all others wait.
    std::function<std::string(const std::string& question)> answer_at_once;
    bool logs = false;  // console messages of its pages go into the log; those of our pages always do
    // Gets the console messages in place of the log: those of scripts, and those of the browser about
    // scripts. Runs on the thread of the window loop.
    std::function<void(std::string text, std::string script)> hears_console;
    std::shared_ptr<const PageDoor> door;
    std::function<bool(const std::string& channel)> hears;  // which events it gets; runs on the window loop

    // Whether the main frame may go to this address. Not set = to every address of the origin. Called on the
    // thread of the window loop before each navigation, and again before each redirection.
    std::function<bool(const std::string& address)> may_load;
    // Whether its pages may load this address, as a page or as a part of one: frames, pictures, sockets.
    // `asker` is the origin of the page or frame that wants it. Not set = every address.
    std::function<bool(const std::string& address, const std::string& asker)> may_fetch;
    OpenLink open_link;
};

inline constexpr std::string_view own_origin = "kq://app";

// The folder for what our own pages store in the browser.
inline std::string own_data_folder(const fs::path& data_dir) {
    return data_dir / "pages";
}

// The worlds of the program's windows. What plugins may ask is decided in features/plugins/permissions.cpp.

// Our own pages may make every request.
PageWorld own_pages(const fs::path& data_dir, std::shared_ptr<const PageDoor> door, OpenLink open_link);
PageWorld main_page(PageWorld own);
PageWorld popout_page(const fs::path& data_dir);  // a window into which the main window's page draws
PageWorld preview_page(const fs::path& data_dir, OpenLink open_link);  // for web pages shown in the program

// Whether pages of both worlds have the same rights in the browser, and the same functions answer their
// requests.
inline bool has_same_rights(const PageWorld& one, const PageWorld& other) {
    return one.name == other.name && one.origin == other.origin && one.data_folder == other.data_folder &&
           one.grants == other.grants && one.door == other.door;
}

// Whether the pages are the program's own. The program trusts them not to block others, and loads them again
// after a crash.
inline bool is_ours(const PageWorld& world) {
    return world.origin == own_origin;
}

}  // namespace kq
