#pragma once

#include <map>
#include <memory>
#include <set>

#include "features/permissions/catalog.h"
#include "features/permissions/groups.h"
#include "runtime/shared_answers.h"

namespace kq {

// What we know of one server's permissions, and of what we may do there. Ends with the login.
struct PermissionTabState {
    std::shared_ptr<const Catalog> catalog;
    std::map<std::int64_t, std::string> names;  // by the permission's id

    struct OwnValue {
        std::int64_t value = 0;
        std::string name;  // as the server gave it with the value; usually it gives only the id
    };
    std::map<std::int64_t, OwnValue> own;  // by the permission's id
    std::map<std::pair<GroupTarget, std::int64_t>, std::int64_t> group_sort_ids;
    std::map<GroupTarget, std::set<std::int64_t>> listed_groups;  // what the server has just told of
    std::map<GroupTarget, bool> asks_for_groups;                  // since some were left out there
    // Name and icon, as the pages know them.
    std::map<GroupTarget, std::map<std::int64_t, std::pair<std::string, std::int64_t>>> group_looks;

    bool is_saved_catalog = false;  // perhaps that of another server; this one has not told its own yet
    SharedAnswers<> catalog_requests;
};

// Names that belonged to another server's catalog are gone with it.
void store_catalog(PermissionTabState& state, Catalog catalog);

Json own_permissions_json(const PermissionTabState& state);  // {"known", "values": {name: value}}
bool has_own_permission(const PermissionTabState& state, std::string_view name);

}  // namespace kq
