#include "features/permissions/catalog.h"

#include "features/permissions/values.h"

namespace kq {
namespace {

constexpr const char* file_name = "permission-catalog.json";

// Servers tell where a group ends, and not what it is called.
struct GroupName {
    const char* name;
    int depth;
};
constexpr GroupName group_names[] = {
    {"Global", 0},         {"Information", 1},    {"Virtual server management", 1},
    {"Administration", 1}, {"Settings", 1},       {"Virtual Server", 0},
    {"Information", 1},    {"Administration", 1}, {"Settings", 1},
    {"Channel", 0},        {"Information", 1},    {"Create", 1},
    {"Modify", 1},         {"Delete", 1},         {"Access", 1},
    {"Group", 0},          {"Information", 1},    {"Create", 1},
    {"Modify", 1},         {"Delete", 1},         {"Client", 0},
    {"Information", 1},    {"Admin", 1},          {"Basics", 1},
    {"Modify", 1},         {"File Transfer", 0},
};

// The permissions with ids above `start`, up to `end`.
CatalogGroup make_group(const Catalog& catalog, std::size_t place, std::int64_t start, std::int64_t end) {
    bool known = place < std::size(group_names);
    auto name = known ? group_names[place].name : "Group " + std::to_string(end);
    CatalogGroup group{
        "g-" + std::to_string(place) + "-" + name + "-" + std::to_string(start) + "-" + std::to_string(end),
        name,
        {},
        {}};
    for (auto& permission : catalog.permissions)
        if (permission.id > start && permission.id <= end) group.permissions.push_back(permission);
    return group;
}

// For servers that say nothing of groups.
std::vector<CatalogGroup> group_by_prefix(const std::vector<PermissionInfo>& permissions) {
    std::vector<CatalogGroup> groups;
    for (auto& permission : permissions) {
        auto prefix = permission.name.substr(0, permission.name.find('_'));
        auto group = std::ranges::find(groups, "prefix-" + prefix, &CatalogGroup::id);
        if (group == groups.end()) {
            auto name = prefix == "b"   ? "Boolean"
                        : prefix == "i" ? "Integer"
                        : prefix == "s" ? "String"
                                        : prefix;
            group = groups.insert(group, {"prefix-" + prefix, name, {}, {}});
        }
        group->permissions.push_back(permission);
    }
    return groups;
}

Json permissions_to_json(const std::vector<PermissionInfo>& permissions) {
    auto list = Json::array();
    for (auto& [id, name, description] : permissions)
        list.push_back({{"id", id}, {"name", name}, {"description", description}});
    return list;
}

Json groups_to_json(const std::vector<CatalogGroup>& groups) {
    auto list = Json::array();
    for (auto& group : groups)
        list.push_back({{"id", group.id},
                        {"name", group.name},
                        {"permissions", permissions_to_json(group.permissions)},
                        {"children", groups_to_json(group.children)}});
    return list;
}

// The readers give nothing as soon as one entry is not what it should be.
std::optional<std::vector<PermissionInfo>> read_permissions(const Json& object) {
    auto list = member(object, "permissions");
    if (!list || !list->is_array()) return {};
    std::vector<PermissionInfo> permissions;
    for (auto& item : *list) {
        auto id = integer_at(item, "id");
        auto name = optional_text_at(item, "name"), description = optional_text_at(item, "description");
        if (!id || !name || !description) return {};
        permissions.push_back({*id, *name, *description});
    }
    return permissions;
}

std::optional<std::vector<CatalogGroup>> read_groups(const Json& object, const char* key) {
    auto list = member(object, key);
    if (!list || !list->is_array()) return {};
    std::vector<CatalogGroup> groups;
    for (auto& item : *list) {
        auto id = optional_text_at(item, "id"), name = optional_text_at(item, "name");
        auto permissions = read_permissions(item);
        auto children = read_groups(item, "children");
        if (!id || !name || !permissions || !children) return {};
        groups.push_back({*id, *name, *permissions, *children});
    }
    return groups;
}

}  // namespace

Catalog build_permission_catalog(const std::vector<PropertyMap>& rows) {
    Catalog catalog;
    std::vector<std::int64_t> ends;
    std::int64_t place = 0;
    for (auto& row : rows) {
        if (auto end = first_int(row, {"group_id_end", "groupidend"})) {
            ends.push_back(*end);
            continue;
        }
        ++place;
        auto name = first_text(row, {"permname", "name"});
        if (!name || name->empty() || name->starts_with(grant_prefix)) continue;
        auto description = first_text(row, {"permdesc", "desc", "description"});
        catalog.permissions.push_back(
            {first_int(row, {"permid", "id"}).value_or(place), *name, description ? *description : ""});
    }
    std::int64_t start = 0;
    for (std::size_t i = 0; i < ends.size(); start = ends[i++]) {
        auto group = make_group(catalog, i, start, ends[i]);
        bool below = i < std::size(group_names) && group_names[i].depth;
        (below ? catalog.groups.back().children : catalog.groups).push_back(std::move(group));
    }
    if (ends.empty()) catalog.groups = group_by_prefix(catalog.permissions);
    return catalog;
}

Json catalog_to_json(const Catalog& catalog) {
    return {{"permissions", permissions_to_json(catalog.permissions)},
            {"groups", groups_to_json(catalog.groups)}};
}

std::optional<Catalog> load_permission_catalog(const fs::path& data_dir) {
    auto file = read_json_file(data_dir, file_name);
    auto saved = member(file, "catalog");
    if (integer_at(file, "version") != 1 || !saved) return {};
    auto permissions = read_permissions(*saved);
    auto groups = read_groups(*saved, "groups");
    if (!permissions || permissions->empty() || !groups) return {};
    return Catalog{*permissions, *groups};
}

void save_permission_catalog(const fs::path& data_dir, const Catalog& catalog) {
    if (catalog.permissions.empty()) return;
    (void)write_json_file(data_dir, file_name, {{"version", 1}, {"catalog", catalog_to_json(catalog)}});
}

}  // namespace kq
