#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace kq {

// A link that asks to connect: "tkqserver://voice.example.org:9987?nickname=Alice&channel=Lobby". Web pages
// and other programs hand it to us; it may hold passwords.
struct ConnectLink {
    std::string address;  // host, or host:port
    std::optional<std::string> password;
    std::optional<std::string> channel_password;
    std::optional<std::string> default_channel;
    std::optional<std::string> nickname;
    std::optional<std::string> privilege_key;
    std::string raw;  // the whole link
    bool operator==(const ConnectLink&) const = default;
};

bool is_connect_link(std::string_view text);  // only looks at its beginning
std::optional<ConnectLink> parse_connect_link(std::string_view text);
// The link as JSON for the pages, with the names that the request "connection:connect" takes.
Json connect_link_json(const ConnectLink& link);

}  // namespace kq
