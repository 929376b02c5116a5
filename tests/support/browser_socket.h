#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "runtime/runtime.h"
#include "runtime/web_socket.h"

namespace kq {

// The browser's end of a WebSocket to a server on this computer.
class BrowserSocket {
  public:
    using Message = WebSocket::Message;

    explicit BrowserSocket(Runtime& runtime);
    BrowserSocket(BrowserSocket&&) noexcept;
    ~BrowserSocket();  // the line breaks

    // `headers` go with those that it sends itself.
    Task<> open(std::uint16_t port, std::string host, std::string path,
                std::map<std::string, std::string> headers);
    boost::asio::awaitable<void> send(Message message);
    boost::asio::awaitable<std::optional<Message>> next();  // none: the line is closed
    boost::asio::awaitable<void> close();                   // as one who says goodbye
    void break_line();

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
