#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace kq {

// A link that connects to a server, like "tkqserver://voice.example.org:9987?nickname=Alice&channel=Lobby".
// It comes from a web page or another program, and may contain passwords.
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

bool is_connect_link(std::string_view text);  // only checks how the text begins
std::optional<ConnectLink> parse_connect_link(std::string_view text);
// Returns the link as JSON for the pages. The names are those of the request "connection:connect".
Json connect_link_json(const ConnectLink& link);

}  // namespace kq
