#pragma once

#include <optional>
#include <vector>

#include "base/json.h"

namespace kq {

// What the content catalog has to offer.
struct CatalogItem {
    std::string id;
    std::string type;  // "theme", "soundpack" or "plugin"
    std::string name;
    std::string download_url;
    std::string image_url;   // "" = none
    std::uint64_t size = 0;  // in bytes; 0 = unknown

    Json json() const;  // for pages
};

// Reads the catalog from the service's answer, sorted by name. Incomplete entries are left out.
Result<std::vector<CatalogItem>> read_catalog(std::string_view body, int status);

}  // namespace kq
