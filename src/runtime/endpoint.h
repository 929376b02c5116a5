#pragma once

#include <boost/asio/ip/address.hpp>
#include <string_view>
#include <utility>

#include "base/numbers.h"
#include "base/result.h"

namespace kq {

// Returns the host of an address: "voice.example" for "voice.example:9987", and "2001:db8::1" for
// "[2001:db8::1]:9987".
inline std::string_view host_of(std::string_view address) {
    auto host = address.substr(0, address.rfind(':'));
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

// Reads "192.0.2.1:9987" or "[2001:db8::1]:9987". For the sockets in runtime/.
inline Result<std::pair<boost::asio::ip::address, std::uint16_t>> parse_endpoint(std::string_view text) {
    auto colon = text.rfind(':');
    auto port = colon == text.npos ? std::nullopt : parse_integer<std::uint16_t>(text.substr(colon + 1));
    boost::system::error_code error;
    auto address = boost::asio::ip::make_address(host_of(text), error);
    if (error || !port) return fail("Ungültige Adresse: " + std::string(text));
    return std::pair(address, *port);
}

}  // namespace kq
