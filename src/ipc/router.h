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

// A request from a page, with all data that are needed to answer it.
struct IpcRequest {
    std::string channel;        // "connection:set-own-nickname"
    Json payload;               // any JSON value
    std::string window;         // label of the calling window: "main"
    std::string world;          // rights of the calling page, like "plugin demo"; see page_rights.h
    std::string connection_id;  // the tab that the request is about; empty = the active tab
    Scope page;                 // ends when the page that has sent the request is closed or reloaded

    std::string text(std::string_view key) const { return text_at(payload, key); }
    std::optional<std::int64_t> integer(std::string_view key) const { return integer_at(payload, key); }
    bool flag(std::string_view key) const { return flag_at(payload, key); }
};

// Answers the requests of one channel. `request` stays valid until the returned task has finished.
using Handler = std::function<Task<Json>(IpcRequest& request)>;

// A page's request for a file whose URL has one of the program's own schemes.
struct FileRequest {
    std::string address;  // the whole address: "fnm-soundpack://pack/hello.wav"
    std::string world;    // rights of the calling page, like "plugin demo"; see page_rights.h
};
struct PageFile {
    std::string content;
    std::string type;  // "image/png"
};
// Returns the files for one URL scheme.
using FileProvider = std::function<Task<PageFile>(FileRequest request)>;

// Passes the requests of pages to the features. When the program starts, each feature adds its handlers for
// channels and its providers for URL schemes. Requests run in parallel, so a slow one does not delay the
// others. The router accepts every request. page_rights.cpp decides which pages can send requests.
class Router {
  public:
    void add(std::string channel, Handler handler);  // each channel can be added only once

    // If a page's request does not name a tab, the request is about the tab to which the page's window
    // belongs. `look_up` returns the id of that tab.
    void set_window_connection(std::function<std::string(const std::string& window)> look_up);
    // Sets the function that returns the scope of the page in this window. The scope ends when the page is
    // closed or reloaded. Request handlers get it as `IpcRequest::page`.
    void set_page_scope(std::function<Scope(const std::string& window)> look_up);

    // Adds the provider for a URL scheme such as "fnm-soundpack". Each scheme can be added only once, and
    // must also be listed in desktop/qt/schemes.cpp, because the browser only supports those.
    void serve(std::string scheme, FileProvider provider);

    // If the channel is unknown, the answer is [] if its name contains "list", and null otherwise. The log
    // gets one line for each unknown channel.
    Task<Json> dispatch(IpcRequest request);
    // Sends a request from the program itself, as if a window had sent it.
    Task<Json> dispatch(std::string channel, Json payload, std::string window);
    // Loads a file. Fails if its scheme has no provider.
    Task<PageFile> load(FileRequest request);

  private:
    std::unordered_map<std::string, Handler> handlers;
    std::unordered_map<std::string, FileProvider> providers;  // by scheme
    std::set<std::string> unknown_channels;
    std::function<std::string(const std::string&)> window_connection;
    std::function<Scope(const std::string&)> page_scope;
};

}  // namespace kq
