#include "runtime/blocking_tcp.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>
#include <cerrno>
#include <system_error>

#include "runtime/endpoint.h"
#include "runtime/tcp.h"

namespace kq {
namespace {

std::unexpected<Error> socket_error(int code) {
    if (code == EAGAIN || code == EINPROGRESS) return std::unexpected(tcp_timeout);
    return fail(std::generic_category().message(code));
}

// How long bytes may wait before the line, and how fast one slows down for it.
constexpr double most_wait = 0.03, slower = 0.85, faster = 1.05;
constexpr double least_pace = 16 << 10;

}  // namespace

Result<BlockingTcp> BlockingTcp::connect(const std::string& address, std::chrono::milliseconds patience) {
    auto [host, port] = TRY(parse_endpoint(address));
    boost::asio::ip::tcp::endpoint endpoint(host, port);
    BlockingTcp stream(::socket(endpoint.data()->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0), patience);
    if (stream.socket < 0 || ::connect(stream.socket, endpoint.data(), socklen_t(endpoint.size())) != 0)
        return socket_error(errno);
    int on = 1;
    ::setsockopt(stream.socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return stream;
}

BlockingTcp::BlockingTcp(int socket_, std::chrono::milliseconds patience) : socket(socket_) {
    if (socket < 0) return;
    ::fcntl(socket, F_SETFL, ::fcntl(socket, F_GETFL) & ~O_NONBLOCK);
    set_patience(patience);
}

BlockingTcp::~BlockingTcp() {
    if (socket >= 0) ::close(socket);
}

void BlockingTcp::set_patience(std::chrono::milliseconds patience) {
    // Zero would mean for ever.
    auto time = std::max(patience, std::chrono::milliseconds(1)).count();
    timeval limit{.tv_sec = time / 1000, .tv_usec = time % 1000 * 1000};
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

Result<std::size_t> BlockingTcp::read(std::span<char> piece) {
    for (;;) {
        auto count = ::recv(socket, piece.data(), piece.size(), 0);
        if (count >= 0) return std::size_t(count);
        if (errno != EINTR) return socket_error(errno);
    }
}

Result<> BlockingTcp::write(std::string_view bytes) {
    while (!bytes.empty()) {
        auto count = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0)
            bytes.remove_prefix(std::size_t(count));
        else if (errno != EINTR)
            return socket_error(errno);
    }
    return {};
}

void BlockingTcp::give_way() {
    auto now = std::chrono::steady_clock::now();
    if (now < next_look) return;
    next_look = now + std::chrono::milliseconds(50);
    tcp_info line{};
    socklen_t size = sizeof line;
    if (::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &line, &size) != 0) return;
    double way = line.tcpi_rtt / 1e6;
    shortest_way = std::min(shortest_way, way);
    if (shortest_way < 0.001) return;  // within the house, where lines are fast
    if (way - shortest_way > most_wait)
        pace =
            std::max(least_pace, slower * (pace > 0 ? pace : line.tcpi_snd_cwnd * line.tcpi_snd_mss / way));
    else if (pace > 0)
        pace *= faster;
    else
        return;
    auto limit = std::uint32_t(std::min(pace, 4e9));
    ::setsockopt(socket, SOL_SOCKET, SO_MAX_PACING_RATE, &limit, sizeof limit);
}

void BlockingTcp::finish_writing() {
    ::shutdown(socket, SHUT_WR);
}

}  // namespace kq
