#pragma once

#include <cstdint>

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

// What kind of client a record describes: 0 and 5 are people, 4 is a music bot, all others are programs that
// the tree and the event log leave out.
std::int64_t client_type_exact(const PropertyMap& client);
inline bool is_shown_kind(std::int64_t kind) {
    return kind == 0 || kind == 4 || kind == 5;
}
bool is_music_bot(const PropertyMap& client);

// The game or music that a client says he is busy with, out of his "client_meta_data": {kind, name, detail},
// or null.
Json parse_activity_meta(std::string_view meta_data);

}  // namespace kq
