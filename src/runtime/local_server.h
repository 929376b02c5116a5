#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "runtime/local_request.h"
#include "runtime/web_socket.h"

namespace kq {

struct LocalAnswer {
    int status = 200;
    std::map<std::string, std::string> headers;
    std::string body;
    // In place of all that, for a request that wants it: what to do with the WebSocket.
    std::function<Task<>(WebSocket)> web_socket;
    std::size_t largest_message = WebSocket::usual_largest_message;
};

// A web server for pages and programs of this computer, until it is destroyed. It answers one request for
// each connection, and knows nobody: any program and any page of any browser here reaches it, so whoever
// answers first checks the secret in the address, the header "host" and, for a page, "origin".
//
// The answers run on the thread of `runtime`. Large ones and pictures belong on a runtime of their own, so
// that none is ever before the voice. A request may still be answered after the end of the server: what
// `answer` captures lives as long as itself.
class LocalServer {
  public:
    using Answer = std::function<Task<LocalAnswer>(LocalRequest)>;
    // Whether somebody with this head may send a body at all; the others get the answer to an empty one.
    using Door = std::function<bool(const LocalRequest& head)>;
    static bool takes_no_body(const LocalRequest&) { return false; }

    // Port 0 takes a free one.
    static Result<LocalServer> listen(Runtime& runtime, std::uint16_t port, Answer answer, Door door = {},
                                      std::uint64_t largest_body = 64 << 20);
    std::uint16_t port() const { return listener.port(); }

  private:
    LocalServer(TcpListener listener, std::optional<TcpListener> second)
        : listener(std::move(listener)), second(std::move(second)) {}
    TcpListener listener;
    std::optional<TcpListener> second;  // none where there is no IPv6
};

}  // namespace kq
