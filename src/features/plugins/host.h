#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "features/plugins/files.h"
#include "features/plugins/manifest.h"
#include "runtime/runtime.h"

namespace kq {

// What the host needs to know of a plugin that is about to run.
struct PluginPage {
    PluginManifest manifest;
    PluginFiles files;
};

namespace failure {
constexpr std::string_view plugin_silent = "plugin-silent";  // it has not answered in time
}

// Serves the pages in which plugins run and carries the calls between them and the program; pages/README.md
// says how. Whatever a plugin wants comes through here, and it is decided here whether it may.
//
// Everything runs on the thread of `runtime`, which is not the one of the voice: files travel whole, and a
// plugin may flood it. Each running plugin has a key, which is secret.
class PluginHost {
  public:
    struct Program {
        // A call that is neither about files nor about the page itself, like "connection.list"; the plugin
        // may make it.
        std::function<Task<Json>(std::string key, std::string op, Json arguments)> call;
        // The page has gone, by itself or by the plugin's doing.
        std::function<void(std::string key)> lost;
        // Its script has made a mistake that nobody in it has caught.
        std::function<void(std::string key, std::string mistake)> mistaken;
        // A file of pages/: "shim/fs.js". Any thread.
        std::function<std::optional<std::string>(std::string_view name)> page_file;
        std::string version;
    };

    PluginHost(Runtime& runtime, Program program);
    ~PluginHost();

    struct Opened {
        std::string key;
        std::string origin;   // of the page: nobody else has it
        std::string address;  // the page can be loaded from there once
        // For pages of the plugin's windows: what they ask here, followed by the window's number, is the call
        // "window.ask". They wait for its answer.
        std::string questions;
        // A call for which the page waits, the quick way: it asks again with "" as long as "" comes back.
        // "later": the answer is long, or takes long, and comes from the address "rpc". Any thread.
        std::function<std::string(std::string call)> ask_at_once;
    };
    Result<Opened> open(PluginPage page);
    // From now on nothing that the plugin wants is done, and what it serves is closed.
    void close(const std::string& key);
    bool has_server(const std::string& key, std::uint16_t port) const;  // the plugin itself answers there
    void set_picked_files(const std::string& key, std::vector<fs::path> picked);

    // Until the page can be asked.
    boost::asio::awaitable<bool> wait_until_ready(std::string key, Time until);
    // Asks the page: "activate", "deactivate", "openUi".
    Task<Json> ask(std::string key, std::string method, Json arguments, Clock::duration patience);
    // Fails when it does nothing but run in circles; one that waits for an answer of the program, or of the
    // user, is well.
    Task<> ask_how_it_is(std::string key, Clock::duration patience);
    // A line in the plugin's log, beside its own and within the same bounds.
    void warn(const std::string& key, std::string_view text);
    // An event; a page that does not listen misses it.
    void tell(const std::string& key, std::string_view kind, const Json& payload);

  private:
    struct Page;
    struct State;
    std::shared_ptr<State> state;
};

}  // namespace kq
