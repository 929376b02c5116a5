/*
 * Builds a text that callers can compare with an earlier one to notice sleep or a new address. It
 * joins the seconds slept with the local addresses used towards an IPv4 and an IPv6 destination.
 */
#include "runtime/network_state.h"

#include <time.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

namespace kq {

// CLOCK_MONOTONIC stops while the computer sleeps, but CLOCK_BOOTTIME does not. Their difference is the time
// that the computer has slept.
std::int64_t seconds_slept() {
    auto nanoseconds = [](clockid_t clock) {
        timespec time{};
        clock_gettime(clock, &time);
        return std::int64_t(time.tv_sec) * 1'000'000'000 + time.tv_nsec;
    };
    // This clock is read first, so the delay between the two readings cannot make the difference
    // negative.
    auto awake = nanoseconds(CLOCK_MONOTONIC);
    return (nanoseconds(CLOCK_BOOTTIME) - awake) / 1'000'000'000;
}

std::string source_address_for(const std::string& far) {
    using boost::asio::ip::udp;
    boost::asio::io_context context;
    boost::system::error_code error;
    udp::endpoint end(boost::asio::ip::make_address(far, error), 9);
    udp::socket socket(context);
    if (!error) socket.open(end.protocol(), error);
    // Connecting a UDP socket sends no packet, but makes the system choose the route and the local
    // address.
    if (!error) socket.connect(end, error);
    auto own = error ? udp::endpoint() : socket.local_endpoint(error);
    return error ? "" : own.address().to_string();
}

std::string network_state() {
    return std::to_string(seconds_slept()) + " " + source_address_for("192.0.2.1") + " " +
           source_address_for("2001:db8::1");
}

}  // namespace kq
