#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/files.h"
#include "protocol/command.h"

namespace kq {

// All permissions that a server knows, and the groups under which editors show them.
struct PermissionInfo {
    std::int64_t id = 0;
    std::string name;
    std::string description;
};
struct CatalogGroup {
    std::string id;
    std::string name;
    std::vector<PermissionInfo> permissions;  // without those of its child groups
    std::vector<CatalogGroup> children;
};
struct Catalog {
    std::vector<PermissionInfo> permissions;
    std::vector<CatalogGroup> groups;
};

// `rows` is the server's answer to "permissionlist"
Catalog build_permission_catalog(const std::vector<PropertyMap>& rows);
Json catalog_to_json(const Catalog& catalog);

// The catalog is saved as "permission-catalog.json", so that the editor can open before the server has
// answered. The saved catalog may come from another server. Both functions may block.
std::optional<Catalog> load_permission_catalog(const fs::path& data_dir);
void save_permission_catalog(const fs::path& data_dir, const Catalog& catalog);

}  // namespace kq
