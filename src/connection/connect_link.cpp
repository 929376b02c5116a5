#include "connection/connect_link.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "connection/server_address.h"

namespace kq {
namespace {

struct QueryEntry {
    std::string key;  // in lower case
    std::string value;
};

std::vector<QueryEntry> read_query(std::string_view tail) {
    std::vector<QueryEntry> entries;
    auto start = tail.find('?');
    if (start == tail.npos) return entries;
    tail.remove_prefix(start + 1);
    for (auto piece : split(tail.substr(0, tail.find('#')), '&')) {
        auto equals = std::min(piece.find('='), piece.size());
        auto value = piece.substr(std::min(equals + 1, piece.size()));
        entries.push_back(
            {ascii_lower(percent_decode(piece.substr(0, equals))), std::string(trim(percent_decode(value)))});
    }
    return entries;
}

// Tries `keys` in their order, and returns the first value that is not empty. If the link contains a key
// twice, only its first value counts.
std::optional<std::string> value_of(const std::vector<QueryEntry>& query,
                                    std::initializer_list<std::string_view> keys) {
    for (auto key : keys) {
        auto entry = std::ranges::find(query, key, &QueryEntry::key);
        if (entry != query.end() && !entry->value.empty()) return entry->value;
    }
    return {};
}

}  // namespace

bool is_connect_link(std::string_view text) {
    std::string link = ascii_lower(trim(text));
    for (auto scheme : {"tkqserver:", "tlv2server:", "fnm2server:", "ostclient:", "ostserver:", "hw3server:"})
        if (link.starts_with(scheme)) return true;
    return false;
}

std::optional<ConnectLink> parse_connect_link(std::string_view text) {
    text = trim(text);
    auto start = text.find("://");
    if (!is_connect_link(text) || start == text.npos) return {};
    std::string_view rest = text.substr(start + 3);
    std::string_view authority = rest.substr(0, rest.find_first_of("/?"));

    std::string_view host = authority, port;
    if (authority.starts_with('[')) {
        auto end = authority.find(']');
        if (end == authority.npos) return {};
        host = authority.substr(1, end - 1);
        if (authority.substr(end + 1).starts_with(':')) port = authority.substr(end + 2);
    } else if (auto colon = authority.rfind(':');
               colon != authority.npos &&
               authority.find_first_not_of("0123456789", colon + 1) == authority.npos) {
        host = authority.substr(0, colon);
        port = authority.substr(colon + 1);
    }
    host = trim(host);
    if (host.empty()) return {};

    auto query = read_query(rest.substr(authority.size()));
    std::string whole_port = port.empty() ? value_of(query, {"port"}).value_or("") : std::string(port);
    return ConnectLink{
        .address = whole_port.empty() ? std::string(host) : host_with_port(host, whole_port),
        .password = value_of(query, {"password", "serverpassword", "server_password"}),
        .channel_password = value_of(query, {"channelpassword", "channel_password", "cpw"}),
        .default_channel = value_of(query, {"channel", "cid", "defaultchannel"}),
        .nickname = value_of(query, {"nickname", "nick"}),
        .privilege_key = value_of(query, {"token", "privilegekey", "channelkey"}),
        .raw = std::string(text),
    };
}

Json connect_link_json(const ConnectLink& link) {
    auto value = [](const std::optional<std::string>& text) { return text ? Json(*text) : Json(); };
    return {{"address", link.address},
            {"password", value(link.password)},
            {"channelPassword", value(link.channel_password)},
            {"defaultChannel", value(link.default_channel)},
            {"nickname", value(link.nickname)},
            {"privilegeKey", value(link.privilege_key)},
            {"raw", link.raw}};
}

}  // namespace kq
