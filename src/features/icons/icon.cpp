#include "features/icons/icon.h"

#include <boost/crc.hpp>
#include <set>

#include "features/files/channel_paths.h"
#include "features/pictures/picture_bytes.h"
#include "session/properties.h"

namespace kq {
Json to_json(const Icon& icon) {
    static constexpr const char* names[] = {"loaded", "empty", "error"};
    Json json{{"status", names[int(icon.status)]}};
    if (!icon.url.empty()) json["url"] = icon.url;
    if (!icon.sprite.empty()) json["spriteId"] = icon.sprite;
    if (!icon.error.empty()) json["errorMessage"] = icon.error;
    return json;
}

Icon built_in_icon(IconId id) {
    for (IconId drawn : {100, 200, 300, 500, 600})
        if (id == drawn)
            return {.status = Icon::Status::loaded, .sprite = "client-group_" + std::to_string(id)};
    return {};
}

Icon icon_of_bytes(const std::string& bytes) {
    auto type = picture_mime_type(bytes);
    if (type.empty()) return no_icon("Unbekanntes Icon-Format");
    if (!is_small_enough(bytes)) return no_icon("Das Bild ist zu groß");
    return {.status = Icon::Status::loaded, .url = data_url(type, bytes)};
}

Task<std::string> icon_from_picture(Painter& painter, std::string picture) {
    constexpr std::size_t largest = 256 << 10;
    constexpr int side = 128;  // sharp where icons are shown largest, also on high-DPI screens
    if (picture.size() <= largest && is_small_enough(picture)) co_return picture;
    if (is_animated(picture) || pixel_count(picture) == 0) co_return "";
    auto icon = co_await painter.copy(picture, {side, side}, PictureSizeClass::large, Priority::first);
    co_return icon.value_or("");
}

IconId icon_id_of_bytes(std::string_view bytes) {
    boost::crc_32_type sum;
    sum.process_bytes(bytes.data(), bytes.size());
    return sum.checksum();
}

std::vector<std::string> icon_paths(IconId id) {
    std::vector<std::string> paths{"/icon_" + std::to_string(id)};
    if (auto other = std::int32_t(id); other < 0) paths.push_back("/icon_" + std::to_string(other));
    return paths;
}

Json icon_list(const std::vector<PropertyMap>& rows) {
    Json icons = Json::array();
    std::set<IconId> taken;
    for (const PropertyMap& row : rows) {
        auto id = icon_id(parse_icon_file_name(prop_text(row, "name")).value_or(0));
        if (id > last_built_in_icon && taken.insert(id).second)
            icons.push_back({{"id", id}, {"size", std::max<std::int64_t>(0, prop_int(row, "size"))}});
    }
    return icons;
}

}  // namespace kq
