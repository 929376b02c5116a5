#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kq {

// How the pages name the nodes of the channel tree: "ch-12" is a channel, "u-7" a client.
std::string channel_node_id(std::int64_t cid);
std::string client_node_id(std::int64_t clid);

// The channel or client that such a name means; none when it is something else.
std::optional<std::int64_t> channel_of_node(std::string_view node);
std::optional<std::int64_t> client_of_node(std::string_view node);

// The text without its prefix "ch-" or "u-", even if the rest is no number. Requests that can only mean a
// channel or only a client may also leave out the prefix: "12" or "7".
std::string_view bare_channel_id(std::string_view text);
std::string_view bare_client_id(std::string_view text);

}  // namespace kq
