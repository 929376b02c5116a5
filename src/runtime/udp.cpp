#include "runtime/udp.h"

#include <array>
#include <boost/asio/ip/udp.hpp>
#include <cstring>

#include "base/log.h"
#include "runtime/endpoint.h"
#include "runtime/runtime.h"

namespace kq {
namespace {

using boost::asio::ip::udp;
using ErrorCode = boost::system::error_code;

// A socket reads at most this many datagrams before other work can run.
constexpr int datagrams_at_once = 64;

// An address as bytes: the IP address and then the port.
struct PackedEndpoint {
    explicit PackedEndpoint(const udp::endpoint& endpoint) {
        auto add = [&](const auto& part) {
            std::memcpy(bytes.data() + size, part.data(), part.size());
            size += part.size();
        };
        if (endpoint.address().is_v4())
            add(endpoint.address().to_v4().to_bytes());
        else
            add(endpoint.address().to_v6().to_bytes());
        auto port = endpoint.port();
        add(std::array{char(port >> 8), char(port)});
    }
    operator std::string_view() const { return {bytes.data(), size}; }

    std::array<char, 18> bytes;
    std::size_t size = 0;
};

udp::endpoint unpack(std::string_view bytes) {
    auto port = std::uint16_t(std::uint8_t(bytes[bytes.size() - 2]) << 8 | std::uint8_t(bytes.back()));
    auto make = [&](auto address) {
        std::memcpy(address.data(), bytes.data(), address.size());
        return address;
    };
    if (bytes.size() == 6)
        return {boost::asio::ip::address_v4(make(boost::asio::ip::address_v4::bytes_type())), port};
    return {boost::asio::ip::address_v6(make(boost::asio::ip::address_v6::bytes_type())), port};
}

}  // namespace

struct UdpSocket::State : std::enable_shared_from_this<State> {
    explicit State(Runtime& runtime) : socket(runtime.io()) {}

    udp::socket socket;
    ServerReceiver receiver;
    std::function<void()> refused;

    void wait() {
        socket.async_wait(udp::socket::wait_read, [kept = shared_from_this()](const ErrorCode& error) {
            if (error || !kept->socket.is_open()) return;
            kept->read();
            if (kept->socket.is_open()) kept->wait();
        });
    }

    void read() {
        std::array<char, 2048> buffer;
        for (int i = 0; i < datagrams_at_once && socket.is_open(); ++i) {
            udp::endpoint sender;
            ErrorCode error;
            auto size = socket.receive_from(boost::asio::buffer(buffer), sender, 0, error);
            if (error == boost::asio::error::would_block) return;
            if (error == boost::asio::error::connection_refused && refused)
                refused();
            else if (error)
                log_info("udp recv transient error ignored: " + error.message());
            else
                receiver({buffer.data(), size}, PackedEndpoint(sender));
        }
    }
};

Result<UdpSocket> UdpSocket::open(Runtime& runtime, const std::string& address, bool connected,
                                  ServerReceiver receiver, std::function<void()> refused) {
    auto [host, port] = TRY(parse_endpoint(address));
    udp::endpoint endpoint(host, port);
    auto state = std::make_shared<State>(runtime);
    state->receiver = std::move(receiver);
    state->refused = std::move(refused);
    ErrorCode error;
    state->socket.open(endpoint.protocol(), error);
    if (!error) state->socket.non_blocking(true, error);
    if (!error) {
        ErrorCode ignored;  // ignore errors, since the system's default buffer size is good enough, too
        state->socket.set_option(boost::asio::socket_base::receive_buffer_size(4 << 20), ignored);
        state->socket.set_option(boost::asio::socket_base::send_buffer_size(4 << 20), ignored);
        connected ? state->socket.connect(endpoint, error) : state->socket.bind(endpoint, error);
    }
    namespace net = boost::asio::error;
    if (error == net::network_unreachable || error == net::host_unreachable)
        return fail("failure.noWay", {{"address", address}});
    if (error) return fail("UDP " + address + ": " + error.message());
    state->wait();
    return UdpSocket(std::move(state));
}

Result<UdpSocket> UdpSocket::connect(Runtime& runtime, const std::string& address, Receiver receiver,
                                     std::function<void()> refused) {
    return open(
        runtime, address, true, [receiver = std::move(receiver)](auto datagram, auto) { receiver(datagram); },
        std::move(refused));
}

Result<UdpSocket> UdpSocket::listen(Runtime& runtime, const std::string& address, ServerReceiver receiver) {
    return open(runtime, address, false, std::move(receiver));
}

UdpSocket::UdpSocket(std::shared_ptr<State> state) : state(std::move(state)) {}
UdpSocket::UdpSocket(UdpSocket&&) noexcept = default;
UdpSocket& UdpSocket::operator=(UdpSocket&& other) noexcept {
    std::swap(state, other.state);
    return *this;
}
UdpSocket::~UdpSocket() {
    if (!state) return;
    ErrorCode ignored;
    state->socket.close(ignored);
}

void UdpSocket::send(std::string_view datagram, std::string_view receiver) {
    ErrorCode ignored;
    if (receiver.empty())
        state->socket.send(boost::asio::buffer(datagram), 0, ignored);
    else
        state->socket.send_to(boost::asio::buffer(datagram), unpack(receiver), 0, ignored);
}

std::uint16_t UdpSocket::port() const {
    ErrorCode ignored;
    return state->socket.local_endpoint(ignored).port();
}

}  // namespace kq
