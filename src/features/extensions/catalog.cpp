/*
 * Turns the catalog service's answer into a sorted list of items for pages. read_catalog first
 * decides whether the answer is an error, then reads the entries leniently, filling gaps in size,
 * id and type, and sorts last. The names that CatalogItem::json writes for id and address are
 * those that read_offer expects when a page asks for a download.
 */
#include "features/extensions/catalog.h"

#include <cmath>

#include "base/clean_text.h"
#include "base/lenient_number.h"
#include "base/text.h"
#include "features/content/pack_files.h"
#include "features/extensions/catalog_images.h"

namespace kq {
namespace {

constexpr std::size_t most_items = 2000;  // limited because a page draws all items

std::uint64_t size_of(const Json& item) {
    auto size = lenient_number_at(item, "size_bytes");
    if (!size) size = lenient_number_at(item, "size");
    // 0 stands for an unknown size, so negative and unusable numbers end up there too.
    if (!size || !std::isfinite(*size) || *size <= 0) return 0;
    // Converting a double of 2^64 or more would be undefined, so it is capped first. Fractions are
    // cut: 1536.9 gives 1536.
    return *size >= 0x1p64 ? UINT64_MAX : std::uint64_t(*size);
}

// The id of a catalog entry. Old entries have no "id", but a number in their address, like "?id=12".
std::string id_of(const Json& item, const std::string& address) {
    const Json* id = member(item, "id");
    if (id && id->is_number()) return json_text(*id);
    if (!trimmed_text_at(item, "id").empty()) return text_at(item, "id");
    // The search ignores case, but the digits are cut from `address`, which works because both
    // have the same length. "get?ID=12&v=3" gives "12".
    auto lower_address = ascii_lower(address);
    for (std::string_view key : {"?id=", "&id="}) {
        auto begin = lower_address.find(key);
        if (begin == std::string::npos) continue;
        begin += key.size();
        auto end = std::min(lower_address.find_first_not_of("0123456789", begin), lower_address.size());
        // Without digits after the key, as in "?id=abc", the next key is tried, and finally a
        // piece of the address's hash, which stays the same as long as the address does.
        if (end > begin) return address.substr(begin, end - begin);
    }
    return catalog_image_key(address).substr(0, 12);
}

std::string type_of(const Json& item) {
    auto type = lower(trimmed_text_at(item, "type"));
    if (type == "theme" || type == "themes") return "theme";
    // A missing or unknown type counts as a sound pack.
    return type == "plugin" || type == "plugins" ? "plugin" : "soundpack";
}

}  // namespace

Json CatalogItem::json() const {
    Json item{{"catalogId", id},
              {"type", type},
              {"name", name},
              {"downloadUrl", download_url},
              {"sizeBytes", size}};
    if (!image_url.empty()) item["imageUrl"] = image_url;
    return item;
}

Result<std::vector<CatalogItem>> read_catalog(std::string_view body, int status) {
    const auto code = " (" + std::to_string(status) + ")";
    // An empty body is read as an empty object, so the status decides: 204 gives an empty list,
    // 500 an error.
    auto answer = trim(body).empty() ? Result<Json>(Json::object()) : parse_json(body);
    if (!answer) return fail("failure.catalogAnswer", {{"status", code}});
    // An answer without "ok" counts as successful if its status is from 200 to 299.
    if (status < 200 || status > 299 || !flag_at(*answer, "ok", true)) {
        for (auto key : {"error", "message"})
            if (auto text = clean_line(text_at(*answer, key)); !text.empty()) return fail(text);
        return fail("failure.catalogError", {{"status", code}});
    }
    std::vector<CatalogItem> items;
    const Json* list = member(*answer, "items");
    if (!list || !list->is_array()) return items;
    for (const Json& each : *list) {
        // Skipped entries do not count towards the limit. It applies in the service's order,
        // before sorting.
        if (items.size() == most_items) break;
        CatalogItem item{.name = shown_text(trimmed_text_at(each, "name")),
                         .download_url = trimmed_text_at(each, "download_url"),
                         .image_url = trimmed_text_at(each, "image_url"),
                         .size = size_of(each)};
        if (item.name.empty() || item.download_url.empty()) continue;
        item.id = id_of(each, text_at(each, "download_url"));
        item.type = type_of(each);
        items.push_back(std::move(item));
    }
    // Sorts keys with positions, so each key is made only once. "Apfel" and "Äpfel" share the key
    // "apfel", then the original name decides. Equal names keep the service's order.
    std::vector<std::pair<std::pair<std::string, std::string>, std::size_t>> order;
    for (std::size_t i = 0; i < items.size(); ++i) order.emplace_back(pack_order(items[i].name), i);
    std::ranges::sort(order);
    std::vector<CatalogItem> sorted;
    for (auto& [name, place] : order) sorted.push_back(std::move(items[place]));
    return sorted;
}

}  // namespace kq
