#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/json.h"
#include "runtime/local_server.h"

namespace kq {

// The web servers that a plugin opens by its module "http": they listen on 127.0.0.1, and code in the
// plugin's page answers.
class PluginWebServers {
  public:
    // Hands a request, as JSON, to the plugin's page and gives the page's answer.
    using AskPage = std::function<Task<Json>(std::string request)>;

    explicit PluginWebServers(Runtime& runtime) : runtime(runtime) {}

    // Opens a web server at this port, or at any free one if `port` is 0. Returns its port.
    Result<std::uint16_t> listen(std::uint16_t port, AskPage ask_page);
    void close(std::uint16_t port) { open.erase(port); }
    void close_all() { open.clear(); }
    bool has(std::uint16_t port) const { return open.contains(port); }

  private:
    Runtime& runtime;
    std::map<std::uint16_t, LocalServer> open;
};

}  // namespace kq
