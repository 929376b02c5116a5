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

// Answers one channel. The request lives until the answer is there.
using Handler = std::function<Task<Json>(IpcRequest& request)>;

// What a page loads from one of the program's schemes.
struct FileRequest {
    std::string address;  // the whole one: "fnm-soundpack://pack/hello.wav"
    std::string world;    // as above
};
struct PageFile {
    std::string content;
    std::string type;  // "image/png"
};
// Brings the files of one scheme.
using FileProvider = std::function<Task<PageFile>(FileRequest request)>;

// The one door for page requests: a table from channel names to handlers and one from schemes to those who
// bring their files, filled by the features at start. Requests run side by side; one that waits delays no
// other. Who gets here may ask for everything: which pages do is decided in page_rights.cpp.
class Router {
  public:
    void add(std::string channel, Handler handler);  // each name once

    // The tab that a window belongs to, for requests that name none.
    void set_window_connection(std::function<std::string(const std::string& window)> look_up);
    // How long the page in a window lasts.
    void set_page_scope(std::function<Scope(const std::string& window)> look_up);

    // "fnm-soundpack", each scheme once. The pages' browser knows those that desktop/qt/schemes.cpp lists.
    void serve(std::string scheme, FileProvider provider);

    // An unknown channel is logged once and answered with [] when its name contains "list", else with null.
    Task<Json> dispatch(IpcRequest request);
    // The program asks by itself, in the name of a window.
    Task<Json> dispatch(std::string channel, Json payload, std::string window);
    // A file of one of the schemes; an error when nobody brings it.
    Task<PageFile> load(FileRequest request);

  private:
    std::unordered_map<std::string, Handler> handlers;
    std::unordered_map<std::string, FileProvider> providers;  // by scheme
    std::set<std::string> unknown_channels;
    std::function<std::string(const std::string&)> window_connection;
    std::function<Scope(const std::string&)> page_scope;
};

}  // namespace kq
