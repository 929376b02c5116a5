/*
 * Fills the catalog part of a login's state and answers questions about the user's own values,
 * which are stored by id and get their names only when they are read.
 */
#include "features/permissions/state.h"

namespace kq {
namespace {

// The catalog's name takes precedence over the one sent with the value.
std::string_view name_of(const PermissionTabState& state, std::int64_t id,
                         const PermissionTabState::OwnValue& own) {
    auto known = state.names.find(id);
    return known == state.names.end() ? own.name : known->second;
}

bool is_granted(std::int64_t value) {
    return value > 0 || value == -1;  // -1 = unlimited
}

}  // namespace

void store_catalog(PermissionTabState& state, Catalog catalog) {
    state.names.clear();
    for (auto& permission : catalog.permissions)
        if (permission.id > 0) state.names[permission.id] = permission.name;
    // Must come last, because it moves the catalog that the loop reads.
    state.catalog = std::make_shared<const Catalog>(std::move(catalog));
}

Json own_permissions_json(const PermissionTabState& state) {
    auto values = Json::object();
    for (auto& [id, own] : state.own)
        if (auto name = name_of(state, id, own); !name.empty()) values[std::string(name)] = own.value;
    // Values without a name are left out, yet still count for "known".
    return {{"known", !state.own.empty()}, {"values", std::move(values)}};
}

bool has_own_permission(const PermissionTabState& state, std::string_view name) {
    return std::ranges::any_of(state.own, [&](auto& entry) {
        return is_granted(entry.second.value) && name_of(state, entry.first, entry.second) == name;
    });
}

}  // namespace kq
