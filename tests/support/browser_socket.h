#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "runtime/runtime.h"
#include "runtime/web_socket.h"

namespace kq {

// The client end of a WebSocket to a server on this computer, as a browser would open it.
class BrowserSocket {
  public:
    using Message = WebSocket::Message;

    explicit BrowserSocket(Runtime& runtime);
    BrowserSocket(BrowserSocket&&) noexcept;
    ~BrowserSocket();  // drops the connection without a close message

    // `headers` are sent in addition to the usual ones.
    Task<> open(std::uint16_t port, std::string host, std::string path,
                std::map<std::string, std::string> headers);
    boost::asio::awaitable<void> send(Message message);
    boost::asio::awaitable<std::optional<Message>> next();  // none = the connection is closed
    boost::asio::awaitable<void> close();                   // with a proper close message
    void break_line();

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
