#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/files.h"
#include "ipc/router.h"

namespace kq {

// Where the calls of pages go. The functions are called on the runtime thread; each `answer` is called once,
// there.
struct PageDoor {
    using Answer = std::function<void(Result<Json>)>;
    using FileAnswer = std::function<void(Result<PageFile>)>;

    std::function<void(IpcRequest request, Answer answer)> request;  // kq.ipc(channel, payload)
    std::function<void(IpcRequest command, Answer answer)> command;  // kq.shell(command, arguments)
    // Something is loaded from one of the program's schemes, see desktop/qt/schemes.cpp.
    std::function<void(FileRequest request, FileAnswer answer)> file;
};

// What the browser does for a page. No page is given the microphone, the screen or the user's place: the
// program records by itself, where he sees it and can end it.
struct PageGrants {
    bool notices = false;  // of the desktop
    bool camera = false;
    bool clipboard = false;  // to write to
    bool full_screen = false;
    bool sound = false;     // without a click before
    bool pictures = false;  // that the user picks in a dialog
    bool operator==(const PageGrants&) const = default;
};

// An address that a page must not load, or wants to open in a window of its own. On the runtime thread.
using OpenLink = std::function<void(std::string window, std::string address)>;

// The rights of a page: whoever opens a window puts it into a world. What is not named here is not allowed.
struct PageWorld {
    std::string name;  // for the log, and for whoever is asked: "plugin demo"
    // "http://demo.localhost:8123": the door and the events are there only while the window shows a page from
    // here. Empty = pages from anywhere, which have neither.
    std::string origin;
    std::string data_folder;  // what pages store in the browser; several worlds may share one. Empty = memory
    PageGrants grants;
    // The page may take files that the user picks, and give him some. The dialogs for it have this title:
    // "Plugin Demo". Empty = it may not.
    std::string asks_as;
    // Done when such a dialog may come that he has not asked for: it takes the keyboard. Without it: at once.
    // On the runtime thread.
    std::function<boost::asio::awaitable<void>()> may_ask;
    // Its windows and dialogs have this picture, and count on the desktop as those of another program,
    // whatever their titles say: "/brand/plugin-128.png". Empty = ours.
    std::string icon;
    std::string script;  // runs in its pages before theirs, but not in frames
    // What a page of the origin asks by prompt(). It waits, and so do all others: on the thread of the window
    // loop.
    std::function<std::string(const std::string& question)> answer_at_once;
    bool logs = false;  // what its pages say on the console is for the log; ours always do
    // Hears it in place of the log: what scripts say there, and the browser about their work. On the thread
    // of the window loop.
    std::function<void(std::string text, std::string script)> hears_console;
    std::shared_ptr<const PageDoor> door;
    std::function<bool(const std::string& channel)> hears;  // events; asked on the thread of the window loop

    // The main frame may go to this address. Without it: to all of the origin. Asked on the thread of the
    // window loop, before every step.
    std::function<bool(const std::string& address)> may_load;
    // So may whatever else its pages load, and they themselves: frames, pictures, sockets. `asker` is where
    // the page or frame is from that wants it. Without it: anything.
    std::function<bool(const std::string& address, const std::string& asker)> may_fetch;
    OpenLink open_link;
};

inline constexpr std::string_view own_origin = "kq://app";

// What our own pages store in the browser.
inline std::string own_data_folder(const fs::path& data_dir) {
    return data_dir / "pages";
}

// The worlds of the program's windows. What plugins may ask is decided in features/plugins/permissions.cpp.

// Our own pages may ask for everything.
PageWorld own_pages(const fs::path& data_dir, std::shared_ptr<const PageDoor> door, OpenLink open_link);
PageWorld main_page(PageWorld own);
PageWorld popout_page(const fs::path& data_dir);  // that the main window's page opens and draws into
PageWorld preview_page(const fs::path& data_dir, OpenLink open_link);  // of the web, within the program

// As far as the browser and the door are concerned.
inline bool has_same_rights(const PageWorld& one, const PageWorld& other) {
    return one.name == other.name && one.origin == other.origin && one.data_folder == other.data_folder &&
           one.grants == other.grants && one.door == other.door;
}

// The pages that the program brings. It trusts them to leave time for others, and loads them again when they
// have died.
inline bool is_ours(const PageWorld& world) {
    return world.origin == own_origin;
}

}  // namespace kq
