#include "session/node_ids.h"

#include "base/numbers.h"

namespace kq {
namespace {

constexpr std::string_view channel_prefix = "ch-", client_prefix = "u-";

std::optional<std::int64_t> number_behind(std::string_view prefix, std::string_view node) {
    if (!node.starts_with(prefix)) return {};
    return parse_integer(node.substr(prefix.size()));
}

std::string_view without(std::string_view prefix, std::string_view text) {
    while (text.starts_with(prefix)) text.remove_prefix(prefix.size());
    return text;
}

}  // namespace

std::string channel_node_id(std::int64_t cid) {
    return std::string(channel_prefix) + std::to_string(cid);
}

std::string client_node_id(std::int64_t clid) {
    return std::string(client_prefix) + std::to_string(clid);
}

std::optional<std::int64_t> channel_of_node(std::string_view node) {
    return number_behind(channel_prefix, node);
}

std::optional<std::int64_t> client_of_node(std::string_view node) {
    return number_behind(client_prefix, node);
}

std::string_view bare_channel_id(std::string_view text) {
    return without(channel_prefix, text);
}

std::string_view bare_client_id(std::string_view text) {
    return without(client_prefix, text);
}

}  // namespace kq
