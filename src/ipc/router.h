#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/json.h"
#include "runtime/scope.h"
#include "runtime/task.h"

namespace kq {

// One call of a page, with everything that it depends on.
struct IpcRequest {
    std::string channel;        // "connection:set-own-nickname"
    Json payload;               // any JSON value
    std::string window;         // label of the calling window: "main"
    std::string world;          // name of the calling page's rights, see page_rights.h
    std::string connection_id;  // the tab it is meant for; empty = the active one
    Scope page;                 // ends when the page that asks has gone

    std::string text(std::string_view key) const { return text_at(payload, key); }
    std::optional<std::int64_t> integer(std::string_view key) const { return integer_at(payload, key); }
    bool flag(std::string_view key) const { return flag_at(payload, key); }
};

// Answers the requests of one channel. `request` stays valid until the answer is there.
using Handler = std::function<Task<Json>(IpcRequest& request)>;

// A page's request for a file whose address has one of the program's own schemes.
struct FileRequest {
    std::string address;  // the whole address: "fnm-soundpack://pack/hello.wav"
    std::string world;    // name of the calling page's rights, see page_rights.h
};
struct PageFile {
    std::string content;
    std::string type;  // "image/png"
};
// Delivers the files of one scheme.
using FileProvider = std::function<Task<PageFile>(FileRequest request)>;

// Passes the requests of pages to features. One table has the handlers by channel name, another one the
// providers of files by scheme; the features fill both at the start. Requests run side by side, so one that
// waits delays no other. The router allows every request: page_rights.cpp decides which pages can make
// requests at all.
class Router {
  public:
    void add(std::string channel, Handler handler);  // each name once

    // `look_up` finds the tab that a window belongs to, for requests that name no tab.
    void set_window_connection(std::function<std::string(const std::string& window)> look_up);
    // `look_up` gives the scope that ends with the page in a window.
    void set_page_scope(std::function<Scope(const std::string& window)> look_up);

    // Adds the provider for a scheme such as "fnm-soundpack"; each scheme once. The browser knows only the
    // schemes that are listed in desktop/qt/schemes.cpp.
    void serve(std::string scheme, FileProvider provider);

    // An unknown channel is logged once and answered with [] when its name contains "list", else with null.
    Task<Json> dispatch(IpcRequest request);
    // A request that the program itself makes in the name of a window.
    Task<Json> dispatch(std::string channel, Json payload, std::string window);
    // Loads a file; an error when its scheme has no provider.
    Task<PageFile> load(FileRequest request);

  private:
    std::unordered_map<std::string, Handler> handlers;
    std::unordered_map<std::string, FileProvider> providers;  // by scheme
    std::set<std::string> unknown_channels;
    std::function<std::string(const std::string&)> window_connection;
    std::function<Scope(const std::string&)> page_scope;
};

}  // namespace kq
