#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "runtime/runtime.h"
#include "runtime/web_socket.h"

namespace kq {

// Opens a WebSocket to a server on this computer, like a browser.
class BrowserSocket {
  public:
    using Message = WebSocket::Message;

    explicit BrowserSocket(Runtime& runtime);
    BrowserSocket(BrowserSocket&&) noexcept;
    ~BrowserSocket();  // closes the connection without a close message

    // Connects to the server. The request contains `headers` in addition to the usual headers.
    Task<> open(std::uint16_t port, std::string host, std::string path,
                std::map<std::string, std::string> headers);
    boost::asio::awaitable<void> send(Message message);
    boost::asio::awaitable<std::optional<Message>> next();  // nullopt = the connection is closed
    boost::asio::awaitable<void> close();                   // sends a close message first
    void break_line();

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
