/*
 * Connects, reads, writes and accepts on the runtime's `io_context`, and returns errors as
 * results. Connecting, reading and writing each create a `Deadline`, which closes the socket when
 * the time is up, so a timeout ends the whole connection and not just one operation. Coroutines
 * and handlers hold references to the shared state, which therefore outlives its owner while an
 * operation is pending. The listener starts the next accept only after the receiver has returned.
 */
#include "runtime/tcp.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "runtime/endpoint.h"

namespace kq {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using ErrorCode = boost::system::error_code;

constexpr auto no_exceptions = asio::as_tuple(asio::use_awaitable);

}  // namespace

struct TcpStream::State : std::enable_shared_from_this<State> {
    explicit State(tcp::socket socket) : socket(std::move(socket)) {}
    tcp::socket socket;

    // A timeout: if this object is not destroyed in time, it closes the socket.
    class Deadline {
      public:
        Deadline(State& state, Time time) : timer(state.socket.get_executor(), time) {
            // The handler shares the state and the outcome, because it can run after the
            // `Deadline` is gone. If the timer has expired but its handler is still queued,
            // cancelling comes too late and `error` is not set. Then `over` keeps the socket open.
            timer.async_wait([kept = state.shared_from_this(), outcome = outcome](const ErrorCode& error) {
                if (error || outcome->over) return;
                outcome->late = true;
                ErrorCode ignored;
                kept->socket.close(ignored);
            });
        }
        ~Deadline() { outcome->over = true; }

        std::unexpected<Error> failure(const ErrorCode& error) const {
            // Closing the socket makes the pending operation fail with an abort error, so `late`
            // is needed to tell a timeout from other failures.
            return outcome->late ? std::unexpected(tcp_timeout) : fail(error.message());
        }

      private:
        struct Outcome {
            bool over = false, late = false;
        };
        std::shared_ptr<Outcome> outcome = std::make_shared<Outcome>();
        asio::steady_timer timer;
    };
};

Task<TcpStream> TcpStream::connect(Runtime& runtime, std::string address, Time until) {
    auto [host, port] = CO_TRY(parse_endpoint(address));
    auto state = std::make_shared<State>(tcp::socket(runtime.io()));
    State::Deadline deadline(*state, until);
    if (auto [error] = co_await state->socket.async_connect({host, port}, no_exceptions); error)
        co_return deadline.failure(error);
    ErrorCode ignored;
    state->socket.set_option(tcp::no_delay(true), ignored);
    co_return TcpStream(std::move(state));
}

Task<std::string> TcpStream::read(std::size_t at_most, Time until) {
    auto kept = state;
    State::Deadline deadline(*kept, until);
    std::string bytes(at_most, '\0');
    auto [error, size] = co_await kept->socket.async_read_some(asio::buffer(bytes), no_exceptions);
    // The end of the stream is a normal result with size 0. With `at_most` 4096 and 10 bytes
    // received, `bytes` shrinks to 10; at the end it becomes empty.
    if (error && error != asio::error::eof) co_return deadline.failure(error);
    bytes.resize(size);
    co_return bytes;
}

Task<> TcpStream::write(std::string_view bytes, Time until) {
    auto kept = state;
    State::Deadline deadline(*kept, until);
    auto [error, size] = co_await asio::async_write(kept->socket, asio::buffer(bytes), no_exceptions);
    // After an error, part of `bytes` may already have been sent.
    if (error) co_return deadline.failure(error);
    co_return Result<>();
}

void TcpStream::finish_writing() {
    ErrorCode ignored;
    state->socket.shutdown(tcp::socket::shutdown_send, ignored);
}

void TcpStream::close() {
    ErrorCode ignored;
    state->socket.close(ignored);
}

int TcpStream::release() && {
    ErrorCode error;
    // On success the caller owns the descriptor and must close it, because the state no longer
    // does.
    int socket = state->socket.release(error);
    return error ? -1 : socket;
}

struct TcpListener::State : std::enable_shared_from_this<State> {
    explicit State(Runtime& runtime) : acceptor(runtime.io()), pause(runtime.io()) {}
    tcp::acceptor acceptor;
    asio::steady_timer pause;
    std::function<void(TcpStream)> receiver;

    void wait() {
        if (!acceptor.is_open()) return;
        acceptor.async_accept([kept = shared_from_this()](const ErrorCode& error, tcp::socket socket) {
            // An accept that succeeded just before the listener closed can still arrive here; its
            // socket is dropped.
            if (!kept->acceptor.is_open()) return;
            if (!error) {
                kept->receiver(TcpStream(std::make_shared<TcpStream::State>(std::move(socket))));
                return kept->wait();
            }
            // `accept` fails if the process has too many open files. The new connection then stays in the
            // queue, and another `accept` would fail at once. So wait a moment before the next try.
            kept->pause.expires_after(milliseconds(100));
            // Cancelling the timer also runs this handler, and `wait()` then stops at the closed
            // acceptor.
            kept->pause.async_wait([kept](const ErrorCode&) { kept->wait(); });
        });
    }
};

Result<TcpListener> TcpListener::listen(Runtime& runtime, const std::string& address,
                                        std::function<void(TcpStream)> receiver) {
    auto [host, port] = TRY(parse_endpoint(address));
    auto state = std::make_shared<State>(runtime);
    state->receiver = std::move(receiver);
    tcp::endpoint endpoint(host, port);
    ErrorCode error;
    state->acceptor.open(endpoint.protocol(), error);
    // Each step runs only if the previous ones succeeded, so `error` keeps the first failure.
    if (!error) state->acceptor.set_option(tcp::acceptor::reuse_address(true), error);
    if (!error) state->acceptor.bind(endpoint, error);
    if (!error) state->acceptor.listen(asio::socket_base::max_listen_connections, error);
    if (error == asio::error::address_in_use) return fail(error.message(), failure::address_in_use);
    if (error == boost::system::errc::address_not_available ||
        error == asio::error::address_family_not_supported)
        return fail(error.message(), failure::no_such_address);
    if (error) return fail(error.message());
    state->wait();
    return TcpListener(std::move(state));
}

std::uint16_t TcpListener::port() const {
    ErrorCode ignored;
    // After listening on port 0, this gives the port that the system chose, or 0 if the query
    // fails.
    return state->acceptor.local_endpoint(ignored).port();
}

TcpListener::TcpListener(std::shared_ptr<State> state) : state(std::move(state)) {}
TcpListener::TcpListener(TcpListener&&) noexcept = default;
// After the swap, `other` holds the old listener, which goes on accepting until `other` is
// destroyed.
TcpListener& TcpListener::operator=(TcpListener&& other) noexcept {
    std::swap(state, other.state);
    return *this;
}
TcpListener::~TcpListener() {
    if (!state) return;
    ErrorCode ignored;
    state->acceptor.close(ignored);
    state->pause.cancel();
}

}  // namespace kq
