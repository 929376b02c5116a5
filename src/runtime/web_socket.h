#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "runtime/local_request.h"
#include "runtime/tcp.h"

namespace kq {

// A WebSocket to a page. Messages arrive whole and in order. Closed with the object. Only for the thread of
// its runtime.
class WebSocket {
  public:
    struct Message {
        std::string bytes;
        bool is_text = false;  // text: the bytes are UTF-8
        bool operator==(const Message&) const = default;
    };

    static constexpr std::size_t usual_largest_message = 16 << 20;

    // Answers a request that asks for a WebSocket. `rest` has the bytes that came behind the request.
    static Task<WebSocket> accept(Runtime& runtime, TcpStream stream, LocalRequest request, std::string rest,
                                  std::size_t largest_message = usual_largest_message);

    // The next message; none once either side has closed. Only one task at a time may read.
    boost::asio::awaitable<std::optional<Message>> read();

    // Never waits. Code that sends much first checks `under_way`: how many messages the system has not taken
    // yet. The system takes a few MB before the page reads them, so the page itself has to confirm what it is
    // done with.
    void send(Message message);
    std::size_t under_way() const;
    void on_taken(std::function<void()> work);  // after each message that the system has taken

    void close();  // messages under way are lost

    WebSocket(WebSocket&&) noexcept = default;
    WebSocket& operator=(WebSocket&& other) noexcept {
        std::swap(state, other.state);
        return *this;
    }
    ~WebSocket() {
        if (state) close();
    }

  private:
    struct State;
    explicit WebSocket(std::shared_ptr<State> state) : state(std::move(state)) {}
    std::shared_ptr<State> state;
};

}  // namespace kq
