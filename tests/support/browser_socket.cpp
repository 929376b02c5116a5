#include "support/browser_socket.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>

namespace kq {

namespace asio = boost::asio;
namespace beast = boost::beast;

constexpr auto no_exceptions = asio::as_tuple(asio::use_awaitable);

struct BrowserSocket::State {
    explicit State(Runtime& runtime) : stream(runtime.io()) {}
    beast::websocket::stream<asio::ip::tcp::socket, false> stream;
};

BrowserSocket::BrowserSocket(Runtime& runtime) : state(std::make_unique<State>(runtime)) {}
BrowserSocket::BrowserSocket(BrowserSocket&&) noexcept = default;
BrowserSocket::~BrowserSocket() = default;

Task<> BrowserSocket::open(std::uint16_t port, std::string host, std::string path,
                           std::map<std::string, std::string> headers) {
    auto& stream = state->stream;
    auto [lost] =
        co_await stream.next_layer().async_connect({asio::ip::address_v4::loopback(), port}, no_exceptions);
    if (lost) co_return fail(lost.message());
    stream.set_option(
        beast::websocket::stream_base::decorator([headers](beast::websocket::request_type& request) {
            for (auto& [name, value] : headers) request.set(name, value);
        }));
    auto [refused] = co_await stream.async_handshake(host, path, no_exceptions);
    if (refused) co_return fail(refused.message());
    co_return Result<>();
}

asio::awaitable<void> BrowserSocket::send(Message message) {
    state->stream.text(message.is_text);
    co_await state->stream.async_write(asio::buffer(message.bytes), asio::use_awaitable);
}

asio::awaitable<std::optional<WebSocket::Message>> BrowserSocket::next() {
    beast::flat_buffer bytes;
    auto [error, size] = co_await state->stream.async_read(bytes, no_exceptions);
    if (error) co_return std::nullopt;
    co_return Message{.bytes = beast::buffers_to_string(bytes.data()), .is_text = state->stream.got_text()};
}

asio::awaitable<void> BrowserSocket::close() {
    co_await state->stream.async_close({}, asio::use_awaitable);
}

void BrowserSocket::break_line() {
    state->stream.next_layer().close();
}

}  // namespace kq
