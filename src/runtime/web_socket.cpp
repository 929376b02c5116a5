#include "runtime/web_socket.h"

#include <sys/socket.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <deque>

namespace kq {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;
using ErrorCode = boost::system::error_code;

constexpr auto no_exceptions = asio::as_tuple(asio::use_awaitable);

}  // namespace

struct WebSocket::State : std::enable_shared_from_this<State> {
    explicit State(tcp::socket socket) : stream(std::move(socket)) {}
    beast::websocket::stream<tcp::socket, false> stream;
    std::deque<Message> leaving;  // messages to send; the first one is being sent now
    std::function<void()> taken;
    bool closed = false;

    void write() {
        stream.text(leaving.front().is_text);
        stream.async_write(asio::buffer(leaving.front().bytes),
                           [kept = shared_from_this()](const ErrorCode& error, std::size_t) {
                               if (error) kept->end();
                               if (kept->closed) return;
                               kept->leaving.pop_front();
                               if (!kept->leaving.empty()) kept->write();
                               if (kept->taken) kept->taken();
                           });
    }

    void end() {
        closed = true;
        ErrorCode ignored;
        stream.next_layer().close(ignored);
    }
};

Task<WebSocket> WebSocket::accept(Runtime& runtime, TcpStream tcp_stream, LocalRequest request,
                                  std::string rest, std::size_t largest_message) {
    tcp::socket socket(runtime.io());
    ErrorCode error;
    int handle = std::move(tcp_stream).release();
    int family = AF_INET;
    socklen_t size = sizeof family;
    ::getsockopt(handle, SOL_SOCKET, SO_DOMAIN, &family, &size);
    if (handle >= 0) socket.assign(family == AF_INET6 ? tcp::v6() : tcp::v4(), handle, error);
    if (handle < 0 || error) co_return fail("WebSocket: " + error.message());
    socket.set_option(tcp::no_delay(true), error);

    auto state = std::make_shared<State>(std::move(socket));
    auto& stream = state->stream;
    stream.set_option({.handshake_timeout = seconds(5),
                       .idle_timeout = beast::websocket::stream_base::none(),
                       .keep_alive_pings = false});
    stream.read_message_max(largest_message);
    stream.auto_fragment(false);

    // The WebSocket library wants to parse the HTTP request itself, but it refuses long headers, and a
    // browser with many cookies sends long headers. So the library gets a short request with only the
    // necessary headers.
    std::string head = "GET / HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n";
    for (std::string name : {"sec-websocket-key", "sec-websocket-version"})
        head.append(name).append(": ").append(request.header(name)).append("\r\n");
    head.append("\r\n").append(rest);
    if (auto [refused] = co_await stream.async_accept(asio::buffer(head), no_exceptions); refused)
        co_return fail("WebSocket: " + refused.message());
    co_return WebSocket(std::move(state));
}

asio::awaitable<std::optional<WebSocket::Message>> WebSocket::read() {
    auto kept = state;
    beast::flat_buffer bytes;
    auto [error, size] = co_await kept->stream.async_read(bytes, no_exceptions);
    if (error) {
        kept->end();
        co_return std::nullopt;
    }
    co_return Message{.bytes = beast::buffers_to_string(bytes.data()), .is_text = kept->stream.got_text()};
}

void WebSocket::send(Message message) {
    if (state->closed) return;
    state->leaving.push_back(std::move(message));
    if (state->leaving.size() == 1) state->write();
}

std::size_t WebSocket::under_way() const {
    return state->leaving.size();
}

void WebSocket::on_taken(std::function<void()> work) {
    state->taken = std::move(work);
}

void WebSocket::close() {
    if (state->closed) return;
    if (!state->leaving.empty()) return state->end();
    state->closed = true;
    state->stream.async_close(beast::websocket::close_code::normal,
                              [kept = state](const ErrorCode&) { kept->end(); });
}

}  // namespace kq
