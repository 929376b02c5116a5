#include "base/web_address.h"

#include <arpa/inet.h>

#include <QUrl>
#include <QUrlQuery>
#include <cstring>

#include "base/text.h"

namespace kq {
namespace {

bool is_this_computer(std::string host) {
    while (host.ends_with('.')) host.pop_back();
    if (host == "localhost" || host.ends_with(".localhost")) return true;

    in6_addr address;
    in_addr mapped;
    if (::inet_pton(AF_INET6, host.c_str(), &address) == 1) {
        if (IN6_IS_ADDR_LOOPBACK(&address) || IN6_IS_ADDR_UNSPECIFIED(&address)) return true;
        if (!IN6_IS_ADDR_V4MAPPED(&address)) return false;
        std::memcpy(&mapped, address.s6_addr + 12, sizeof mapped);
    } else if (::inet_pton(AF_INET, host.c_str(), &mapped) != 1) {
        return false;
    }
    std::uint32_t number = ntohl(mapped.s_addr);
    return number == 0 || number >> 24 == 127;
}

QUrl parse(std::string_view text) {
    text = trim(text);
    QUrl address(QString::fromUtf8(text.data(), qsizetype(text.size())));
    return address.isRelative() ? QUrl() : address;
}

}  // namespace

std::string address_scheme(std::string_view text) {
    return parse(text).scheme().toStdString();
}

std::optional<std::string> outside_web_address(std::string_view text) {
    QUrl address = parse(text);
    if (address.scheme() != "http" && address.scheme() != "https") return {};
    auto host = address.host(QUrl::FullyEncoded).toLower().toStdString();
    if (host.empty() || is_this_computer(host)) return {};
    if (address.path().isEmpty()) address.setPath("/");
    return address.toEncoded().toStdString();
}

std::string address_host(std::string_view text) {
    return parse(text).host().toStdString();
}

std::optional<std::string> plain_mail_address(std::string_view text) {
    QUrl address = parse(text);
    if (address.scheme() != "mailto" || !address.path().contains('@')) return {};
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
