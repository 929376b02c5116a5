#include "runtime/blocking_tcp.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>
#include <cerrno>
#include <system_error>

#include "base/system_error.h"
#include "runtime/endpoint.h"
#include "runtime/tcp.h"

namespace kq {
namespace {

std::unexpected<Error> socket_error(int code) {
    if (code == EAGAIN || code == EINPROGRESS) return std::unexpected(tcp_timeout);
    return system_error(code);
}

// Congestion control for large transfers. If data wait longer than `most_wait` (in seconds) in a queue in the
// network, the transfer is slowed down. When the queue is short again, the transfer becomes faster step by
// step. It always keeps `least_share` of its best rate, because some lines are slow even without a queue.
constexpr double most_wait = 0.03, slower = 0.85, faster = 1.05, least_share = 0.25;
// If a round trip takes less than this (in seconds), the other computer is in the same local network. That
// network is fast, so the transfer is not slowed down.
constexpr double within_house = 0.001;
constexpr std::chrono::milliseconds look_every(50);
constexpr std::chrono::milliseconds ask_every(200);  // how often to ask whether the transfer is still wanted
// The largest TCP packet in both directions, in bytes. It is as small as a voice packet, because tunnels and
// some hotels and mobile networks drop large packets without an error.
constexpr int most_in_packet = 1160;

tcp_info look_at_line(int socket) {
    tcp_info line{};
    socklen_t size = sizeof line;
    ::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &line, &size);
    return line;
}

}  // namespace

Result<BlockingTcp> BlockingTcp::connect(const std::string& address, std::chrono::milliseconds patience) {
    auto [host, port] = TRY(parse_endpoint(address));
    boost::asio::ip::tcp::endpoint endpoint(host, port);
    BlockingTcp stream(::socket(endpoint.data()->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0), patience);
    if (stream.socket < 0) return socket_error(errno);
    // Set the largest packet size before `connect`, because the first packet tells the other side this size.
    ::setsockopt(stream.socket, IPPROTO_TCP, TCP_MAXSEG, &most_in_packet, sizeof most_in_packet);
    if (::connect(stream.socket, endpoint.data(), socklen_t(endpoint.size())) != 0)
        return socket_error(errno);
    int on = 1;
    ::setsockopt(stream.socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return stream;
}

BlockingTcp::BlockingTcp(int socket_, std::chrono::milliseconds patience)
    : socket(socket_), patience(patience) {
    if (socket < 0) return;
    ::fcntl(socket, F_SETFL, ::fcntl(socket, F_GETFL) & ~O_NONBLOCK);
    set_timeout(patience);
}

BlockingTcp::~BlockingTcp() {
    if (socket >= 0) ::close(socket);
}

void BlockingTcp::set_timeout(std::chrono::milliseconds time_for_step) {
    // At least 1 ms, because a timeout of 0 means no timeout.
    patience = std::max(time_for_step, std::chrono::milliseconds(1));
    auto time = (is_wanted ? std::min(patience, ask_every) : patience).count();
    timeval limit{.tv_sec = time / 1000, .tv_usec = time % 1000 * 1000};
    ::setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

void BlockingTcp::cancel_unless(std::function<bool()> wanted) {
    is_wanted = std::move(wanted);
    set_timeout(patience);
}

bool BlockingTcp::waits_on(std::chrono::steady_clock::time_point end, int error) const {
    if (error == EINTR) return true;
    return error == EAGAIN && is_wanted && std::chrono::steady_clock::now() < end && is_wanted();
}

Result<std::size_t> BlockingTcp::read(std::span<char> piece) {
    for (auto end = std::chrono::steady_clock::now() + patience;;) {
        auto count = ::recv(socket, piece.data(), piece.size(), 0);
        if (count >= 0) return std::size_t(count);
        if (int error = errno; !waits_on(end, error)) return socket_error(error);
    }
}

Result<> BlockingTcp::write(std::string_view bytes) {
    for (auto end = std::chrono::steady_clock::now() + patience; !bytes.empty();) {
        auto count = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        int error = errno;
        if (count >= 0) {
            bytes.remove_prefix(std::size_t(count));
            end = std::chrono::steady_clock::now() + patience;
        } else if (!waits_on(end, error)) {
            return socket_error(error);
        }
    }
    return {};
}

void BlockingTcp::throttle_writing() {
    auto now = std::chrono::steady_clock::now();
    if (now < next_look) return;
    next_look = now + look_every;
    auto line = look_at_line(socket);
    double round_trip = line.tcpi_rtt / 1e6;
    shortest_round_trip = std::min(shortest_round_trip, round_trip);
    if (shortest_round_trip < within_house) return;
    if (round_trip - shortest_round_trip > most_wait) {
        // The transfer's rate in bytes per second: the bytes that may be on their way, divided by the time of
        // a round trip. This is only correct while data wait in a queue.
        double rate = line.tcpi_snd_cwnd * line.tcpi_snd_mss / round_trip;
        best_rate = std::max(best_rate, rate);
        pace = std::max(least_share * best_rate, slower * (pace > 0 ? pace : rate));
    } else if (pace > 0) {
        pace *= faster;
    } else {
        return;
    }
    auto limit = std::uint32_t(std::min(pace, 4e9));
    ::setsockopt(socket, SOL_SOCKET, SO_MAX_PACING_RATE, &limit, sizeof limit);
}

void BlockingTcp::throttle_reading(std::size_t read) {
    read_since += read;
    auto now = std::chrono::steady_clock::now();
    if (now < next_look) return;
    double rate = double(std::exchange(read_since, 0)) /
                  std::chrono::duration<double>(now - next_look + look_every).count();
    next_look = now + look_every;
    auto line = look_at_line(socket);
    double round_trip = line.tcpi_rcv_rtt / 1e6;
    // The system updates `tcpi_rtt` only when this side sends data, which is rare during a download. So this
    // value may be old. It is not used as the present round trip, but only to find the shortest one.
    shortest_round_trip = std::min(shortest_round_trip, line.tcpi_rtt / 1e6);
    if (shortest_round_trip < within_house || round_trip <= 0) return;
    best_rate = std::max(best_rate, rate);
    if (round_trip - shortest_round_trip > most_wait)
        window = std::max(least_share * best_rate, rate) * (shortest_round_trip + most_wait / 2);
    else if (window > 0)
        window *= faster;
    else
        return;
    int limit = int(std::min(window, 1e9));
    ::setsockopt(socket, IPPROTO_TCP, TCP_WINDOW_CLAMP, &limit, sizeof limit);
}

void BlockingTcp::finish_writing() {
    ::shutdown(socket, SHUT_WR);
}

Result<std::size_t> BlockingTcp::unconfirmed() const {
    int error = 0, waiting = 0;
    socklen_t size = sizeof error;
    ::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
    if (error) return socket_error(error);
    if (::ioctl(socket, SIOCOUTQ, &waiting) != 0) return socket_error(errno);
    return std::size_t(waiting);
}

}  // namespace kq
