#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "runtime/local_request.h"
#include "runtime/tcp.h"

namespace kq {

// Messages to and from a page, whole and in order. Closed with the object. The thread of its runtime only.
class WebSocket {
  public:
    struct Message {
        std::string bytes;
        bool is_text = false;  // then it is UTF-8
        bool operator==(const Message&) const = default;
    };

    static constexpr std::size_t usual_largest_message = 16 << 20;

    // Answers a request that wants one. `rest` are the bytes that came behind it.
    static Task<WebSocket> accept(Runtime& runtime, TcpStream stream, LocalRequest request, std::string rest,
                                  std::size_t largest_message = usual_largest_message);

    // The next message; none once either side has closed. One task at a time.
    boost::asio::awaitable<std::optional<Message>> read();

    // Never waits. Whoever sends much looks at under_way() first: so many messages the system has not taken
    // yet. It takes a few MB ahead of the page, which has to confirm itself what it is done with.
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
