#pragma once

#include <cstdint>
#include <ranges>
#include <string_view>

#include "base/json.h"
#include "base/text.h"
#include "protocol/command.h"

namespace kq {

// Returns a client's kind: 0 and 5 = a person, 4 = a music bot. All other kinds are programs, which the tree
// and the event log do not show.
std::int64_t client_type_exact(const PropertyMap& client);
inline bool is_shown_kind(std::int64_t kind) {
    return kind == 0 || kind == 4 || kind == 5;
}
bool is_music_bot(const PropertyMap& client);

// Returns the ids of a client's server groups. A hostile server can send any number of them, so code that
// shows them needs a limit.
inline auto server_groups_of(const PropertyMap& client) {
    auto found = client.find("client_servergroups");
    std::string_view list = found == client.end() ? "" : std::string_view(found->second);
    return list | std::views::split(',') |
           std::views::transform([](auto id) { return trim(std::string_view(id.begin(), id.end())); }) |
           std::views::filter([](std::string_view id) { return !id.empty(); });
}

// Returns the client's current game or music from its "client_meta_data", as {kind, name, detail} or null.
Json parse_activity_meta(std::string_view meta_data);

}  // namespace kq
