#pragma once

#include <map>
#include <memory>
#include <set>

#include "features/permissions/catalog.h"
#include "features/permissions/groups.h"
#include "runtime/single_flight.h"

namespace kq {

// The permissions of one server: the catalog, the groups, and the user's own values. Kept until the next
// login.
struct PermissionTabState {
    std::shared_ptr<const Catalog> catalog;
    std::map<std::int64_t, std::string> names;  // by the permission's id

    struct OwnValue {
        std::int64_t value = 0;
        std::string name;  // sent with the value by some servers; most send only the id
    };
    std::map<std::int64_t, OwnValue> own;  // by the permission's id
    std::map<std::pair<GroupTarget, std::int64_t>, std::int64_t> group_sort_ids;
    // The ids of the groups that the server has listed so far, while its list is still arriving.
    std::map<GroupTarget, std::set<std::int64_t>> listed_groups;
    // true while the program requests all groups again, because a group that it knows was missing in the
    // server's list
    std::map<GroupTarget, bool> asks_for_groups;
    // The name and icon of each group, as the pages know them. A comparison shows whether they have changed.
    std::map<GroupTarget, std::map<std::int64_t, std::pair<std::string, std::int64_t>>> group_looks;

    // True while `catalog` is the saved list of permissions, which may come from another server. Becomes
    // false when the request for this server's own list has ended, even if the request has failed.
    bool is_saved_catalog = false;
    SingleFlight<> catalog_requests;
};

// Replaces the list of permissions in `state`, and the map of their names.
void store_catalog(PermissionTabState& state, Catalog catalog);

Json own_permissions_json(const PermissionTabState& state);  // {"known", "values": {name: value}}
bool has_own_permission(const PermissionTabState& state, std::string_view name);

}  // namespace kq
