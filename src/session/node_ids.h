#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kq {

// Pages use these ids for the nodes of the channel tree: "ch-12" is a channel, "u-7" is a client.
std::string channel_node_id(std::int64_t cid);
std::string client_node_id(std::int64_t clid);

// Returns the channel or client that a node's id stands for, or nullopt for any other text.
std::optional<std::int64_t> channel_of_node(std::string_view node);
std::optional<std::int64_t> client_of_node(std::string_view node);

// Removes the prefix "ch-" or "u-" from an id, if there is one. Requests that can only mean a channel, or
// only a client, accept the id with or without its prefix: "ch-12" or "12". The rest of the text may be
// anything, not only a number.
std::string_view bare_channel_id(std::string_view text);
std::string_view bare_client_id(std::string_view text);

}  // namespace kq
