#pragma once

#include <map>
#include <memory>
#include <set>

#include "features/permissions/catalog.h"
#include "features/permissions/groups.h"
#include "runtime/shared_answers.h"

namespace kq {

// What we know of the permissions on one server, and of the user's own. Kept for one login.
struct PermissionTabState {
    std::shared_ptr<const Catalog> catalog;
    std::map<std::int64_t, std::string> names;  // by the permission's id

    struct OwnValue {
        std::int64_t value = 0;
        std::string name;  // sent with the value by some servers; most send only the id
    };
    std::map<std::int64_t, OwnValue> own;  // by the permission's id
    std::map<std::pair<GroupTarget, std::int64_t>, std::int64_t> group_sort_ids;
    // The ids of the groups in the list that the server is just sending.
    std::map<GroupTarget, std::set<std::int64_t>> listed_groups;
    std::map<GroupTarget, bool> asks_for_groups;  // true while we ask for groups that the list lacked
    // The name and icon of each group that pages know, to notice changes.
    std::map<GroupTarget, std::map<std::int64_t, std::pair<std::string, std::int64_t>>> group_looks;

    // `catalog` is from the file, perhaps of another server, because this server has not sent its own yet
    bool is_saved_catalog = false;
    SharedAnswers<> catalog_requests;
};

// Replaces the catalog and the names, which may have been those of another server.
void store_catalog(PermissionTabState& state, Catalog catalog);

Json own_permissions_json(const PermissionTabState& state);  // {"known", "values": {name: value}}
bool has_own_permission(const PermissionTabState& state, std::string_view name);

}  // namespace kq
