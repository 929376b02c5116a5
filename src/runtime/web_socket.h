#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "runtime/local_request.h"
#include "runtime/tcp.h"

namespace kq {

// A WebSocket to a page. Messages arrive complete and in order. The destructor closes it. Use it only on the
// thread of its runtime.
class WebSocket {
  public:
    struct Message {
        std::string bytes;
        bool is_text = false;  // true = the message is UTF-8 text
        bool operator==(const Message&) const = default;
    };

    static constexpr std::size_t usual_largest_message = 16 << 20;

    // Accepts a request for a WebSocket. `rest` contains the bytes that have arrived after the request.
    static Task<WebSocket> accept(Runtime& runtime, TcpStream stream, LocalRequest request, std::string rest,
                                  std::size_t largest_message = usual_largest_message);

    // Returns the next message, or nullopt if either side has closed the connection. Only one task at a time
    // can read.
    boost::asio::awaitable<std::optional<Message>> read();

    // Adds a message to the send queue and returns at once. `under_way` returns the number of messages in
    // this queue: check it before you send much data. An empty queue does not mean that the page has read
    // everything, because the operating system buffers some MB. Only the page itself can confirm what it has
    // processed.
    void send(Message message);
    std::size_t under_way() const;
    void on_taken(std::function<void()> work);  // `work` is called whenever a message has left the send queue

    void close();  // messages that are not sent yet are lost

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
