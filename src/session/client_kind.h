#pragma once

#include <cstdint>
#include <ranges>
#include <string_view>

#include "base/json.h"
#include "base/text.h"
#include "protocol/command.h"

namespace kq {

// What kind of client a record describes: 0 and 5 are people, 4 is a music bot, all others are programs that
// the tree and the event log leave out.
std::int64_t client_type_exact(const PropertyMap& client);
inline bool is_shown_kind(std::int64_t kind) {
    return kind == 0 || kind == 4 || kind == 5;
}
bool is_music_bot(const PropertyMap& client);

// The ids of all server groups that a client is in. A server can send any number of them, so code that shows
// them has to set a limit.
inline auto server_groups_of(const PropertyMap& client) {
    auto found = client.find("client_servergroups");
    std::string_view list = found == client.end() ? "" : std::string_view(found->second);
    return list | std::views::split(',') |
           std::views::transform([](auto id) { return trim(std::string_view(id.begin(), id.end())); }) |
           std::views::filter([](std::string_view id) { return !id.empty(); });
}

// The game or music that a client is busy with, from its "client_meta_data": {kind, name, detail}, or null.
Json parse_activity_meta(std::string_view meta_data);

}  // namespace kq
