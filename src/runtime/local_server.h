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
    // Set this function to accept a WebSocket, if the request asks for one. It gets the open WebSocket, and
    // `status`, `headers` and `body` are ignored.
    std::function<Task<>(WebSocket)> web_socket;
    std::size_t largest_message = WebSocket::usual_largest_message;
};

// A web server for pages and programs on this computer. It answers one request for each connection. The
// destructor stops it.
//
// The server does not check who has sent a request: any program on this computer, and any page in a browser,
// can send one. So `answer` must first check the secret in the URL, the header "host" and, for a page, the
// header "origin".
//
// `answer` runs on the thread of `runtime`. For large answers and pictures, use a separate runtime, so that
// they never delay the voice. `answer` may still run after the server was destroyed, so everything that it
// uses must live as long as `answer` itself.
class LocalServer {
  public:
    using Answer = std::function<Task<LocalAnswer>(LocalRequest)>;
    // Whether a request with this head may have a body. If not, its body is ignored.
    using MayHaveBody = std::function<bool(const LocalRequest& head)>;
    static bool takes_no_body(const LocalRequest&) { return false; }

    // Port 0 means any free port.
    static Result<LocalServer> listen(Runtime& runtime, std::uint16_t port, Answer answer,
                                      MayHaveBody may_have_body = {}, std::uint64_t largest_body = 64 << 20);
    std::uint16_t port() const { return listener.port(); }

  private:
    LocalServer(TcpListener listener, std::optional<TcpListener> second)
        : listener(std::move(listener)), second(std::move(second)) {}
    TcpListener listener;
    std::optional<TcpListener> second;  // listens on ::1; nullopt if the system has no IPv6
};

}  // namespace kq
