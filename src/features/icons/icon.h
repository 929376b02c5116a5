#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "features/pictures/painter.h"
#include "protocol/command.h"

namespace kq {

// The id of an icon. Ids up to 1000 are built into the program: 0 means no icon, and a few others are
// pictures in the pages' sprite. Each higher id is a file on the server, and is the CRC-32 of the file's
// content.
using IconId = std::uint32_t;
inline constexpr IconId last_built_in_icon = 1000;

// Converts an icon's id from a page or a server. Only the low 32 bits count.
inline IconId icon_id(std::int64_t number) {
    return IconId(std::uint64_t(number));
}

// What pages get for an icon: a picture as a data URL, the name of a picture in the sprite, or the reason why
// there is no icon.
struct Icon {
    enum class Status { loaded, empty, error };
    Status status = Status::empty;
    std::string url = {};
    std::string sprite = {};
    std::string error = {};
    bool operator==(const Icon&) const = default;
};
Json to_json(const Icon& icon);

Icon built_in_icon(IconId id);
Icon icon_of_bytes(const std::string& bytes);  // parses the picture: call it on the thread pool
inline Icon no_icon(std::string reason) {
    return {.status = Icon::Status::error, .error = std::move(reason)};
}

// Returns the picture itself if it is small enough for an icon, else a small copy. Returns "" if the picture
// cannot be read. Also returns "" for an animated picture that is too large, because a copy would not move.
Task<std::string> icon_from_picture(Painter& painter, std::string picture);

IconId icon_id_of_bytes(std::string_view bytes);

// The paths under which a server may keep the icon. Some servers write the larger ids as negative numbers.
std::vector<std::string> icon_paths(IconId id);

// The icons among the files of the server's icon folder, as the pages get them: [{id, size}].
Json icon_list(const std::vector<PropertyMap>& rows);

}  // namespace kq
