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
constexpr std::string_view plugin_silent = "plugin-silent";  // the plugin has not answered in time
}

// Serves the hidden pages in which plugins run, and carries the calls between them and the program.
// pages/README.md describes the protocol. All calls of plugins come through here, and this class checks
// whether the plugin may make them. The parameter `key` of the functions is the secret key of a running
// plugin.
//
// Everything runs on the thread of `runtime`. That is not the thread that carries the voice: files are sent
// whole, and a plugin may flood this thread.
class PluginHost {
  public:
    struct Program {
        // Carries out a call like "connection.list". File calls and calls about the page itself do not come
        // here. The plugin's permission for the call has already been checked.
        std::function<Task<Json>(std::string key, std::string op, Json arguments)> call;
        // Called when the program has lost the connection to the plugin's page: the page has crashed, or the
        // plugin's script has broken the connection.
        std::function<void(std::string key)> lost;
        // Called when the plugin's script has thrown an error that it did not catch.
        std::function<void(std::string key, std::string mistake)> mistaken;
        // Reads a file of the folder pages/, like "shim/fs.js". Called on any thread.
        std::function<std::optional<std::string>(std::string_view name)> page_file;
        std::string version;
    };

    PluginHost(Runtime& runtime, Program program);
    ~PluginHost();

    struct Opened {
        std::string key;
        std::string origin;   // the page's origin, which no other page has
        std::string address;  // the page can be loaded from this address once
        // The address to which pages in the plugin's windows send questions for the user. They append the
        // number of their window. Such a request becomes the call "window.ask", and the page waits for the
        // user's answer.
        std::string questions;
        // Makes a call for a page that is blocked until it has the answer. This is faster than a web request.
        // The result "" means that the answer is not ready: the page calls this function again with an empty
        // text. The result "later" means that the answer is long or takes long: the page loads it from the
        // address "rpc". Called on any thread.
        std::function<std::string(std::string call)> ask_at_once;
    };
    Result<Opened> open(PluginPage page);
    // From now on all calls of the plugin are refused, and its web servers are closed.
    void close(const std::string& key);
    // Whether the plugin has opened a web server at this port of the computer.
    bool has_server(const std::string& key, std::uint16_t port) const;
    void set_picked_files(const std::string& key, std::vector<fs::path> picked);

    // Waits until the page is ready for calls; false if it is not by `until`.
    boost::asio::awaitable<bool> wait_until_ready(std::string key, Time until);
    // Calls a function of the page: "activate", "deactivate" or "openUi".
    Task<Json> ask(std::string key, std::string method, Json arguments, Clock::duration patience);
    // Checks that the page still reacts. Fails if it hangs in an endless loop. A page that waits for an
    // answer of the program or of the user is fine.
    Task<> check_responsive(std::string key, Clock::duration patience);
    // Writes a warning into the log, among the plugin's own lines and within the same rate limit.
    void warn(const std::string& key, std::string_view text);
    // Sends an event to the page. A page that is not connected or reads too slowly misses it.
    void tell(const std::string& key, std::string_view kind, const Json& payload);

  private:
    struct Page;
    struct State;
    std::shared_ptr<State> state;
};

}  // namespace kq
