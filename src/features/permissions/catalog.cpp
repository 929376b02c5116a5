#include "features/permissions/catalog.h"

#include "base/text.h"
#include "features/permissions/values.h"

namespace kq {
namespace {

constexpr const char* file_name = "permission-catalog.json";
// Limits against malicious servers. Honest servers stay below them. Pages request the whole catalog whenever
// the user's own permissions change.
constexpr std::size_t most_permissions = 5000, most_groups = 200, longest_name = 200,
                      longest_description = 500;

// The names of the permission groups, in the order in which servers send the groups. A server sends no names,
// only the last permission id of each group.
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

// Makes a group of the permissions whose ids are above `start` and at most `end`. `room` is the number of
// permissions that all groups together may still get. Without this limit, a malicious server could put the
// same permissions into many groups.
CatalogGroup make_group(const Catalog& catalog, std::size_t place, std::int64_t start, std::int64_t end,
                        std::size_t& room) {
    bool known = place < std::size(group_names);
    auto name = known ? group_names[place].name : "Group " + std::to_string(end);
    CatalogGroup group{
        "g-" + std::to_string(place) + "-" + name + "-" + std::to_string(start) + "-" + std::to_string(end),
        name,
        {},
        {}};
    for (auto& permission : catalog.permissions)
        if (permission.id > start && permission.id <= end && room > 0) {
            group.permissions.push_back(permission);
            --room;
        }
    return group;
}

// For servers that send no groups: groups the permissions by the prefix of their names.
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

// A record in the saved catalog: an object, or an array with the object's values in a fixed order. Optional
// fields may be missing. If a field has the wrong type, or there are too many values, the whole catalog is
// invalid.
struct Record {
    const Json& value;
    std::size_t fields;

    bool is_valid() const { return value.is_object() || (value.is_array() && value.size() <= fields); }
    const Json* at(std::size_t place, const char* key) const {
        if (value.is_array()) return place < value.size() ? &value[place] : nullptr;
        auto found = value.find(key);
        return found == value.end() ? nullptr : &*found;
    }
};

bool read(const Json& value, std::string& text) {
    if (!value.is_string()) return false;
    text = value.get<std::string>();
    return true;
}

bool read(const Json& value, PermissionInfo& permission) {
    Record record{value, 3};
    if (!record.is_valid()) return false;
    auto id = record.at(0, "id"), name = record.at(1, "name"), description = record.at(2, "description");
    if (!id || !id->is_number_integer() || !name) return false;
    if (id->is_number_unsigned() && id->get<std::uint64_t>() > std::uint64_t(INT64_MAX)) return false;
    permission.id = id->get<std::int64_t>();
    return read(*name, permission.name) && (!description || read(*description, permission.description));
}

bool read(const Json& value, CatalogGroup& group);
template <class T>
bool read(const Json& value, std::vector<T>& list) {
    return value.is_array() &&
           std::ranges::all_of(value, [&](const Json& item) { return read(item, list.emplace_back()); });
}
bool read(const Json& value, CatalogGroup& group) {
    Record record{value, 4};
    if (!record.is_valid()) return false;
    auto id = record.at(0, "id"), name = record.at(1, "name");
    auto permissions = record.at(2, "permissions"), children = record.at(3, "children");
    return id && read(*id, group.id) && name && read(*name, group.name) &&
           (!permissions || read(*permissions, group.permissions)) &&
           (!children || read(*children, group.children));
}

bool read(const Json& value, Catalog& catalog) {
    Record record{value, 2};
    if (!record.is_valid()) return false;
    auto permissions = record.at(0, "permissions"), groups = record.at(1, "groups");
    return permissions && read(*permissions, catalog.permissions) && groups && read(*groups, catalog.groups);
}

}  // namespace

Catalog build_permission_catalog(const std::vector<PropertyMap>& rows) {
    Catalog catalog;
    std::vector<std::int64_t> ends;
    std::int64_t place = 0;
    for (auto& row : rows) {
        if (auto end = first_int(row, {"group_id_end", "groupidend"})) {
            if (ends.size() < most_groups) ends.push_back(*end);
            continue;
        }
        ++place;
        auto name = first_text(row, {"permname", "name"});
        if (!name || name->empty() || name->starts_with(grant_prefix)) continue;
        if (name->size() > longest_name || catalog.permissions.size() == most_permissions) continue;
        auto description = first_text(row, {"permdesc", "desc", "description"});
        catalog.permissions.push_back(
            {first_int(row, {"permid", "id"}).value_or(place), *name,
             description ? first_characters(*description, longest_description) : ""});
    }
    std::int64_t start = 0;
    std::size_t room = catalog.permissions.size();
    for (std::size_t i = 0; i < ends.size(); start = ends[i++]) {
        auto group = make_group(catalog, i, start, ends[i], room);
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
    Catalog catalog;
    if (!read(*saved, catalog) || catalog.permissions.empty()) return {};
    return catalog;
}

void save_permission_catalog(const fs::path& data_dir, const Catalog& catalog) {
    if (catalog.permissions.empty()) return;
    (void)write_json_file(data_dir, file_name, {{"version", 1}, {"catalog", catalog_to_json(catalog)}});
}

}  // namespace kq
