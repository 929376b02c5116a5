#include "base/web_address.h"

#include <arpa/inet.h>

#include <QUrl>
#include <QUrlQuery>
#include <algorithm>
#include <cstring>

#include "base/text.h"

namespace kq {
namespace {

Reach reach_of_four(std::uint32_t number) {
    struct Range {
        std::uint32_t first;
        int bits;
        Reach reach;
    };
    // 198.18.0.0 is not in this list, because some VPN programs use it for all internet addresses.
    constexpr Range near[] = {{0x00000000, 8, Reach::this_computer},  // 0.0.0.0
                              {0x7f000000, 8, Reach::this_computer},  // 127.0.0.0
                              {0x0a000000, 8, Reach::own_network},    // 10.0.0.0
                              {0x64400000, 10, Reach::own_network},   // 100.64.0.0, carrier-grade NAT
                              {0xa9fe0000, 16, Reach::own_network},   // 169.254.0.0, link-local
                              {0xac100000, 12, Reach::own_network},   // 172.16.0.0
                              {0xc0000000, 24, Reach::own_network},   // 192.0.0.0
                              {0xc0a80000, 16, Reach::own_network},   // 192.168.0.0
                              {0xe0000000, 3, Reach::own_network}};   // 224.0.0.0 and above, multicast
    for (auto [first, bits, reach] : near)
        if (number >> (32 - bits) == first >> (32 - bits)) return reach;
    return Reach::internet;
}

// Returns whether an IP address belongs to this computer, to the user's own network or to the internet.
// Returns nullopt if the text is not an IP address.
std::optional<Reach> reach_of_number(const std::string& text) {
    in_addr four;
    if (::inet_pton(AF_INET, text.c_str(), &four) == 1) return reach_of_four(ntohl(four.s_addr));
    in6_addr six;
    if (::inet_pton(AF_INET6, text.c_str(), &six) != 1) return {};
    auto four_at = [&](int place) {
        std::memcpy(&four, six.s6_addr + place, sizeof four);
        return reach_of_four(ntohl(four.s_addr));
    };
    if (IN6_IS_ADDR_LOOPBACK(&six) || IN6_IS_ADDR_UNSPECIFIED(&six)) return Reach::this_computer;
    // These IPv6 addresses contain an IPv4 address and lead to it: mapped addresses, 64:ff9b::/96 and
    // 2002::/16.
    constexpr unsigned char translated[12] = {0, 0x64, 0xff, 0x9b};
    if (IN6_IS_ADDR_V4MAPPED(&six) || std::memcmp(six.s6_addr, translated, sizeof translated) == 0)
        return four_at(12);
    if (six.s6_addr[0] == 0x20 && six.s6_addr[1] == 0x02) return four_at(2);
    return (six.s6_addr[0] & 0xe0) == 0x20 ? Reach::internet : Reach::own_network;
}

bool is_this_computer(std::string host) {
    while (host.ends_with('.')) host.pop_back();
    return host == "localhost" || host.ends_with(".localhost") ||
           reach_of_number(host) == Reach::this_computer;
}

// Whether this host name may stand for this computer. Many systems define names like "ip6-localhost" for this
// computer in their hosts file. Other systems ask a name server for these names, so the result is not
// certain.
bool may_be_this_computer(const std::string& host) {
    constexpr std::string_view names[] = {"ip6-localhost",
                                          "ip6-loopback",
                                          "localhost4",
                                          "localhost6",
                                          "localhost.localdomain",
                                          "localhost4.localdomain4",
                                          "localhost6.localdomain6"};
    auto name = std::string_view(host).substr(0, host.find_last_not_of('.') + 1);
    return is_this_computer(host) || std::ranges::find(names, name) != std::end(names);
}

QUrl parse(std::string_view text) {
    QUrl address = read_address(trim(text));
    return address.isRelative() ? QUrl() : address;
}

}  // namespace

QUrl read_address(std::string_view text) {
    constexpr std::size_t longest = 8 << 10;
    if (text.size() > longest || has_endless_host(text)) return {};
    return QUrl(QString::fromUtf8(text.data(), qsizetype(text.size())));
}

bool has_endless_host(std::string_view address) {
    // Longer hosts are refused. A host name has at most 253 characters, but the limit is higher, because a
    // single character may be written as "%CC%81".
    constexpr std::size_t longest = 1 << 10;
    auto scheme = address.find_first_of(":/?#");
    if (scheme != address.npos && address[scheme] == ':') address.remove_prefix(scheme + 1);
    return address.starts_with("//") && address.substr(2, longest + 1).find_first_of("/?#") == address.npos &&
           address.size() > 2 + longest;
}

Reach reach_of(std::string_view number) {
    return reach_of_number(std::string(number)).value_or(Reach::this_computer);
}

std::string address_scheme(std::string_view text) {
    return parse(text).scheme().toStdString();
}

bool is_web_address(const QUrl& address) {
    return address.isValid() && (address.scheme() == "http" || address.scheme() == "https") &&
           !address.host().isEmpty();
}
bool is_web_address(std::string_view text) {
    return is_web_address(parse(text));
}

std::optional<std::string> outside_web_address(std::string_view text) {
    QUrl address = parse(text);
    if (!is_web_address(address) ||
        may_be_this_computer(address.host(QUrl::FullyEncoded).toLower().toStdString()))
        return {};
    if (address.path().isEmpty()) address.setPath("/");
    return address.toEncoded().toStdString();
}

bool reaches_this_computer(std::string_view text) {
    static const QStringList without_network{"data", "blob", "about"};
    QUrl address = parse(text);
    auto host = address.host(QUrl::FullyEncoded).toLower().toStdString();
    return host.empty() ? !without_network.contains(address.scheme()) : may_be_this_computer(host);
}

std::optional<std::string> local_page_address(std::string_view text) {
    QUrl address = parse(text);
    auto host = address.host(QUrl::FullyEncoded).toStdString();
    if (address.scheme() != "http" || (host != "127.0.0.1" && host != "localhost" && host != "::1"))
        return {};
    address.setUserInfo({});
    if (address.path().isEmpty()) address.setPath("/");
    return address.toEncoded().toStdString();
}

bool is_secure_address(std::string_view address) {
    auto scheme = address_scheme(address);
    return scheme == "https" || (scheme == "http" && is_this_computer(address_host(address)));
}

std::string address_host(std::string_view text) {
    // Returns the host in its encoded form, because characters of other scripts can look like a slash.
    return parse(text).host(QUrl::FullyEncoded).toStdString();
}

std::optional<std::string> plain_mail_address(std::string_view text) {
    QUrl address = parse(text);
    const QString receiver = address.path();
    if (address.scheme() != "mailto" || !(receiver.isEmpty() || receiver.contains('@'))) return {};
    QUrlQuery plain;
    for (auto& [name, value] : QUrlQuery(address).queryItems(QUrl::FullyEncoded)) {
        auto key = name.toLower();
        if ((key == "subject" || key == "body") && !plain.hasQueryItem(key)) plain.addQueryItem(key, value);
    }
    address.setFragment({});
    address.setQuery(plain.isEmpty() ? QString() : plain.toString(QUrl::FullyEncoded));
    return address.toEncoded().toStdString();
}

}  // namespace kq
