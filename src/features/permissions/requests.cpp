/*
 * Answers the pages' requests about groups, group members and permission values, and keeps the
 * tab's state in step with the lists and values that the server sends on its own. Handlers check
 * their input, find the tab and then go through `request_permission_rows` to read or `send_change`
 * to write. A change to a group is followed by a fresh group list and then by an event, so that
 * pages reload data that is already current. Handlers and news share one `PermissionTabState` per
 * login, and it can change during each `co_await`. `add_permissions` connects all of this to the
 * program.
 */
#include "base/numbers.h"
#include "connection/connections.h"
#include "features/features.h"
#include "features/permissions/permissions.h"
#include "features/permissions/state.h"
#include "features/permissions/values.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "session/current_tab.h"
#include "session/properties.h"
#include "session/publication.h"
#include "session/refusals.h"

namespace kq {
namespace {

constexpr std::size_t most_permissions = 5'000;  // no honest server has more

// Both ways of reading, the catalog and the lists, pass through here, so callers can count on rows
// without duplicates. An error is handed on as it is.
Task<Rows> request_permission_rows(std::shared_ptr<Tab> tab, Request request) {
    co_return dedupe_permission_rows(CO_TRY(co_await ask_for_list(
        tab, std::move(request.command), std::move(request.params), std::move(request.switches))));
}

// Success is JSON null. If the send fails, CO_TRY ends the coroutine, and callers that use CO_TRY
// in turn skip their later steps, such as the event or the update of the tree.
Task<Json> send_change(std::shared_ptr<Tab> tab, Request request) {
    CO_TRY(co_await send_if_logged_in(tab, std::move(request.command), std::move(request.params)));
    co_return nullptr;
}

// The event carries no values. A page that wants them has to ask again with "permissions:get-own".
void tell_own_changed(Tab& tab) {
    emit_tab_event(tab, "permissions:on-own-changed", Json::object());
}

Task<> ask_for_catalog(std::shared_ptr<Tab> tab) {
    auto& state = tab->of_login<PermissionTabState>();
    auto rows = co_await request_permission_rows(tab, {"permissionlist", {}, {}, {}});
    // `value_or` turns a failed request into an empty list, so a failed and an empty answer are
    // treated alike: the stored catalog stays and nothing is saved over the file.
    if (auto catalog = build_permission_catalog(rows.value_or(Rows())); !catalog.permissions.empty()) {
        // This has to be a copy taken before `store_catalog`, which clears `names`. Otherwise
        // there would be nothing to compare with.
        auto before = state.names;
        store_catalog(state, catalog);
        // Until now the pages had a saved list of permissions, which may come from another server. If this
        // server's permissions have other names, tell the pages to load the user's permissions again.
        if (state.is_saved_catalog && state.names != before) tell_own_changed(*tab);
        // Saving runs as a task of its own, so whoever waits for the catalog does not also wait
        // for the disk. `store_catalog` received a copy, which is why the catalog may be moved
        // here.
        tab->registry.runtime.spawn([&tabs = tab->registry, catalog = std::move(catalog)]() -> Task<> {
            co_await tabs.runtime.on_pool([&] { save_permission_catalog(tabs.data_dir, catalog); });
            co_return Result<>();
        });
    }
    // Set `is_saved_catalog` to false even if the server has not answered. Otherwise each call of
    // `get_permission_catalog` would request the list of permissions again.
    state.is_saved_catalog = false;
    // The error is returned only after the flag has been reset. `get_permission_catalog` passes it
    // on if it has no catalog to fall back on.
    co_return rows ? Result<>() : std::unexpected(rows.error());
}

// The request goes through `catalog_requests`, because `get_permission_catalog` looks there to see
// whether one is already on its way.
Task<> load_permission_list(std::shared_ptr<Tab> tab) {
    co_return co_await tab->of_login<PermissionTabState>().catalog_requests.get(
        tab->registry.runtime, [tab] { return ask_for_catalog(tab); });
}

// The catalog of this server. Until the server has sent it, this returns the saved catalog, which may come
// from another server.
Task<std::shared_ptr<const Catalog>> get_permission_catalog(std::shared_ptr<Tab> tab) {
    // The catalog comes from memory, then from the saved file, then from the server. A saved
    // catalog is returned at once and refreshed in the background; only a tab with neither waits
    // for the server.
    auto& state = tab->of_login<PermissionTabState>();
    auto& tabs = tab->registry;
    if (!state.catalog) {
        // Reading the file happens on the pool, so this coroutine is suspended here and other
        // tasks of the tab can run in the meantime.
        auto saved =
            CO_TRY(co_await tabs.runtime.on_pool([&] { return load_permission_catalog(tabs.data_dir); }));
        // The second check of `state.catalog` is needed because the server's own list may have
        // been stored during the wait. The saved list must not replace it.
        if (!state.catalog && saved) {
            store_catalog(state, std::move(*saved));
            state.is_saved_catalog = true;
        }
    }
    // Without `is_on_its_way`, each call that comes in before the server's answer would start
    // another request. The task is spawned and not awaited, so the caller gets the saved catalog
    // without delay.
    if (state.is_saved_catalog && !state.catalog_requests.is_on_its_way() && tab->session.is_connected())
        tabs.runtime.spawn(load_permission_list(tab));
    if (state.catalog) co_return state.catalog;
    // With no catalog and no connection there is nothing to wait for, so the page gets an error
    // and not an empty list.
    if (!tab->session.is_connected()) co_return fail("failure.noServer");
    CO_TRY(co_await load_permission_list(tab));
    // The request can succeed without yielding a single permission, and then `state.catalog` is
    // still null. Callers dereference the result, so they get an empty catalog.
    co_return state.catalog ? state.catalog : std::make_shared<const Catalog>();
}

// Groups --------------------------------------------------------------------------------------------------

// The groups that the user may edit. With `live` this asks the server again. If the server does not answer,
// the groups that the session knows are returned.
Task<std::vector<GroupRecord>> list_permission_groups(std::shared_ptr<Tab> tab, GroupTarget target,
                                                      bool live) {
    // `has_own_permission` needs the names of the permissions, so load them first
    (void)co_await get_permission_catalog(tab);
    auto& state = tab->of_login<PermissionTabState>();
    // This is a reference to the session's own list. `known.assign` below therefore changes what
    // the rest of the program sees, not just the result of this call.
    auto& known = session_groups(tab->session, target);
    if (live || known.empty()) {
        auto rows = co_await request_permission_rows(tab, group_list_request(target));
        // Drop rows that do not describe a group of this kind. If none are left, the answer counts
        // as no answer and the known groups stay untouched.
        if (rows) std::erase_if(*rows, [&](auto& row) { return !group_record_from_row(row, target); });
        if (rows && !rows->empty()) {
            known.assign(*rows);
            // The key is the pair of target and group id, so this removes the sort ids of one
            // target and keeps those of the other. Without it, ids of deleted groups would stay in
            // the map.
            std::erase_if(state.group_sort_ids, [&](auto& entry) { return entry.first.first == target; });
            for (auto& group : sorted_groups(known, target))
                state.group_sort_ids[{target, group.id}] = group.sort_id;
            // Publish last, when the list and the sort ids already match each other.
            publish_session_state(*tab);
        }
    }
    auto groups = sorted_groups(known, target);
    // Both are false as long as the server has not sent the user's own values, so the two kinds of
    // groups below stay hidden until then.
    bool templates = has_own_permission(state, "b_serverinstance_modify_templates"),
         queries = has_own_permission(state, "b_serverinstance_modify_querygroup");
    // Groups of type 0 need the right to modify templates, groups of type 2 the right to modify
    // query groups, and other types always stay. The filter works on the sorted copy, so the
    // session keeps the hidden groups.
    std::erase_if(groups, [&](auto& group) {
        return (group.type == 0 && !templates) || (group.type == 2 && !queries);
    });
    co_return groups;
}

// `reason` is "create", "copy", "rename", "delete" or "update". The group is passed by id because
// it may already be missing from the session's list.
void emit_groups_changed(Tab& tab, GroupTarget target, const char* reason, std::int64_t group) {
    emit_tab_event(tab, "permissions:on-groups-changed",
                   {{"target", target_name(target)}, {"reason", reason}, {"groupId", group}});
}

Task<Json> list_groups(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_group_target(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    auto& known = session_groups(tab->session, target);
    std::vector<std::int64_t> before;
    // Copy the ids now, because the request below can replace the contents of `known`. Afterwards
    // a deleted group could no longer be noticed.
    for (auto& group : known) before.push_back(group.id);
    auto list = Json::array();
    for (auto& group : CO_TRY(co_await list_permission_groups(tab, target, request.flag("live"))))
        list.push_back(group_record_to_json(group));
    // Report the groups that have been deleted, because menus of other windows may still show them.
    for (auto group : before)
        if (!known.find(group)) emit_groups_changed(*tab, target, "delete", group);
    co_return list;
}

// Sends a request that creates a group, and then finds that group by its name.
Task<Json> make_group(std::shared_ptr<Tab> tab, GroupTarget target, Request request, std::string name,
                      const char* reason, const char* not_found) {
    CO_TRY(co_await send_change(tab, std::move(request)));
    // This must be a live request, since the list in the session was made before the new group
    // existed. If the server does not answer it, the old list is searched and the result is
    // usually `not_found`.
    auto groups = CO_TRY(co_await list_permission_groups(tab, target, true));
    // The name has to match exactly. The list holds only groups that the user may edit, so a new
    // group of a hidden type also ends in `not_found`, although the server has created it.
    std::erase_if(groups, [&](auto& group) { return group.name != name; });
    // Another administrator may have created a group of the same name. So this takes the group with the
    // highest id, which is the newest one.
    auto made = std::ranges::max_element(groups, {}, &GroupRecord::id);
    // `max_element` returns the end for an empty list, so this check has to come before `made` is
    // used. With two groups of the same name and the ids 7 and 12, `made` is group 12.
    if (made == groups.end()) co_return fail(not_found);
    emit_groups_changed(*tab, target, reason, made->id);
    co_return group_record_to_json(*made);
}

Task<Json> create_group(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_group_target(request.payload));
    auto name = CO_TRY(read_group_name(request.payload));
    auto type = CO_TRY(read_group_type(request.payload));
    // A missing or unreadable "templateGroupId" becomes 0, and 0 or a negative number means a new
    // group without a template. With 8 the new group is a copy of group 8.
    auto source = lenient_integer_at(request.payload, "templateGroupId").value_or(0);
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await make_group(tab, target,
                                  source > 0 ? build_group_copy_request(target, source, name, type)
                                             : build_group_add_request(target, name, type),
                                  name, "create", "failure.groupCreatedUnseen");
}

// Unlike in `create_group`, the source is required here: a missing or non-positive id is an error
// and does not lead to an empty group.
Task<Json> copy_group(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_group_target(request.payload));
    auto source = CO_TRY(require_positive_int(request.payload, "sourceGroupId"));
    auto name = CO_TRY(read_group_name(request.payload));
    auto type = CO_TRY(read_group_type(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await make_group(tab, target, build_group_copy_request(target, source, name, type), name,
                                  "copy", "failure.groupCopiedUnseen");
}

// Shared by renaming and deleting. The order is change, new list, event: a page that reloads on
// the event then finds the session's groups already updated.
Task<Json> change_group(std::shared_ptr<Tab> tab, GroupTarget target, Request request, const char* reason,
                        std::int64_t group) {
    CO_TRY(co_await send_change(tab, std::move(request)));
    // Only the effect on the session's groups matters here, so the returned list is dropped. If
    // the server does not answer, the known groups are returned and the event is still sent.
    CO_TRY(co_await list_permission_groups(tab, target, true));
    emit_groups_changed(*tab, target, reason, group);
    co_return nullptr;
}

Task<Json> rename_group(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_group_target(request.payload));
    auto group = CO_TRY(require_positive_int(request.payload, "groupId"));
    auto name = CO_TRY(read_group_name(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await change_group(tab, target, build_group_rename_request(target, group, name), "rename",
                                    group);
}

Task<Json> delete_group(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_group_target(request.payload));
    auto group = CO_TRY(require_positive_int(request.payload, "groupId"));
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await change_group(tab, target, build_group_delete_request(target, group), "delete", group);
}

Task<Json> copy_values(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_group_target(request.payload));
    auto source = CO_TRY(require_positive_int(request.payload, "sourceGroupId"));
    auto onto = CO_TRY(require_positive_int(request.payload, "targetGroupId"));
    // Copying a group onto itself is refused before anything is sent to the server.
    if (source == onto) co_return fail("Quelle und Zielgruppe müssen unterschiedlich sein");
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await send_change(tab, build_group_permissions_copy_request(target, source, onto));
}

// Members -------------------------------------------------------------------------------------------------

Task<Json> change_group_client(TabRegistry& tabs, IpcRequest& request, const char* command) {
    // Adding and removing a member take the same two parameters, so only the command differs. Both
    // ids must be at least 1.
    auto group = CO_TRY(require_positive_int(request.payload, "groupId"));
    auto person = CO_TRY(require_positive_int(request.payload, "clientDatabaseId"));
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return co_await send_change(
        tab, {command, {{"sgid", std::to_string(group)}, {"cldbid", std::to_string(person)}}, {}, {}});
}

// This is no coroutine but passes on the task of `change_group_client`. That task keeps a
// reference to `request`, so the request has to live until the task has ended.
Task<Json> add_group_client(TabRegistry& tabs, IpcRequest& request) {
    return change_group_client(tabs, request, "servergroupaddclient");
}

Task<Json> remove_group_client(TabRegistry& tabs, IpcRequest& request) {
    return change_group_client(tabs, request, "servergroupdelclient");
}

Task<Json> list_group_clients(TabRegistry& tabs, IpcRequest& request) {
    auto group = CO_TRY(require_positive_int(request.payload, "groupId"));
    auto tab = CO_TRY(current_tab(tabs, request));
    const Parameters params{{"sgid", std::to_string(group)}};
    // Any failure leads to the second attempt, not only a refusal of the option. `params` is
    // copied into the request, so it can be used again.
    auto rows = co_await request_permission_rows(tab, {"servergroupclientlist", params, {"names"}, {}});
    // Some servers refuse "servergroupclientlist" if it has the option "names". Then retry without the
    // option.
    if (!rows) rows = co_await request_permission_rows(tab, {"servergroupclientlist", params, {}, {}});
    // If both attempts fail, the page gets the error of the second one.
    co_return collect_group_members(CO_TRY(std::move(rows)));
}

// Returns 0 for a failed request, an empty answer, a missing key or an unreadable number, so
// callers need only one check. It looks at the first row only.
std::int64_t database_id_in(const Result<Rows>& rows, std::initializer_list<const char*> keys) {
    return rows && !rows->empty() ? first_int(rows->front(), keys).value_or(0) : 0;
}

// Tries three sources and stops at the first id: the server's record of the connected client, the
// server's lookup by unique id, and finally the client data in the session.
Task<Json> resolve_client_database_id(TabRegistry& tabs, IpcRequest& request) {
    // A missing "clientId" becomes 0, which skips both steps that need a connected client.
    auto clid = lenient_integer_at(request.payload, "clientId").value_or(0);
    auto unique_id = request.text("uniqueId");
    auto tab = CO_TRY(current_tab(tabs, request));
    std::int64_t found = 0;
    if (clid > 0) {
        auto rows =
            co_await request_permission_rows(tab, {"clientinfo", {{"clid", std::to_string(clid)}}, {}, {}});
        if (rows)
            std::erase_if(*rows, [&](auto& row) {
                // A row for another client must not supply the id. If client 7 was asked for, a
                // row with clid 9 is dropped, while a row without clid is kept, as nothing speaks
                // against it.
                return row.contains("clid") && row.at("clid") != std::to_string(clid);
            });
        found = database_id_in(rows, {"client_database_id", "cldbid"});
    }
    if (found < 1 && !unique_id.empty())
        found = database_id_in(
            co_await request_permission_rows(tab, {"clientgetdbidfromuid", {{"cluid", unique_id}}, {}, {}}),
            {"cldbid"});
    // The last resort, used if the server gave no id. The client may have left the session during
    // the requests, so it is looked up only now.
    if (auto client = tab->session.clients.find(clid); found < 1 && clid > 0 && client)
        found = first_int(*client, {"client_database_id"}).value_or(0);
    // Pages get either an id of at least 1 or an error, and never the 0 that stands for "not
    // found" in this function.
    if (found < 1) co_return fail("failure.databaseIdMissing");
    co_return Json{{"clientDatabaseId", found}};
}

// Values --------------------------------------------------------------------------------------------------

// Some permissions of a group change how the tree shows the group, like its icon. This function changes the
// tree at once, before the server reports the change.
void mirror_group_permission(Tab& tab, const PermissionChange& change) {
    // The three permissions below affect the tree only through their value on a group. Grant
    // values and other targets leave it as it is.
    if (change.grant || !change.target.is_group()) return;
    auto target =
        change.target.kind == PermissionTarget::channel_group ? GroupTarget::channel : GroupTarget::server;
    // `whole` serves the name mode and the sort id. The icon id goes through `wire_value` below,
    // because it is an unsigned number of 32 bits.
    auto whole = saturate<std::int64_t>(change.value);
    auto set = [&](const char* key, std::int64_t value) {
        return update_group_property(tab, target == GroupTarget::channel, change.target.id, key, value);
    };
    // Gives the same number for both ways of writing an icon id. 3000000000 becomes -1294967296 in
    // `wire_value`, and the cast turns that back into 3000000000.
    if (change.name == "i_icon_id") set("iconid", std::uint32_t(wire_value(change.value)));
    // The tree gets only the modes 0 to 2, so a value of 5 is shown as 2 and -1 as 0.
    if (change.name == "i_group_show_name_in_tree") set("namemode", std::clamp<std::int64_t>(whole, 0, 2));
    // The new sort id is also remembered in the state. When the server's list then brings the same
    // number, `follow_groups` sees no difference and sends no second event.
    if (change.name == "i_group_sort_id" && set("sortid", whole))
        tab.of_login<PermissionTabState>().group_sort_ids[{target, change.target.id}] = whole;
}

Task<Json> list_values(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(parse_permission_target(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    auto rows = co_await request_permission_rows(tab, permission_list_request(target));
    if (rows) co_return build_permission_values(*rows);
    const Error& error = rows.error();
    // Only one error gets a new text: a group that the server does not know. Other errors, and
    // errors for channels and clients, reach the page unchanged.
    if (!target.is_group() || refusal_kind(error) != refusal::group_unknown) co_return std::unexpected(error);
    auto key = target.kind == PermissionTarget::server_group ? "failure.serverGroupGone"
                                                             : "failure.channelGroupGone";
    // The new text contains the id of the group and keeps the original error as its reason.
    co_return std::unexpected(reworded(error, key, {{"id", std::to_string(target.id)}, {"reason", error}}));
}

Task<Json> set_value(TabRegistry& tabs, IpcRequest& request) {
    auto change = CO_TRY(read_permission_change(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    // The tree is touched only after the server has accepted the change, so a refused value does
    // not show up in it.
    CO_TRY(co_await send_change(tab, build_add_permission_request(change)));
    mirror_group_permission(*tab, change);
    co_return nullptr;
}

Task<Json> remove_value(TabRegistry& tabs, IpcRequest& request) {
    auto change = CO_TRY(read_permission_removal(request.payload));
    auto tab = CO_TRY(current_tab(tabs, request));
    CO_TRY(co_await send_change(tab, build_delete_permission_request(change)));
    // `read_permission_removal` reads no value, so `change.value` still has its initial value
    // here, and that is what the tree gets.
    mirror_group_permission(*tab, change);
    co_return nullptr;
}

// -----------------------------------------------------------------------------------------------------------

Task<Json> get_own(TabRegistry& tabs, IpcRequest& request) {
    auto tab = find_current_tab(tabs, request);
    // Without a tab this is not an error: the page gets "known": false and an empty object of
    // values.
    if (!tab) co_return own_permissions_json({});
    (void)co_await get_permission_catalog(tab);
    // The result of loading the catalog is ignored on purpose. Without it, values are still listed
    // if the server sent their names along.
    co_return own_permissions_json(tab->of_login<PermissionTabState>());
}

Task<Json> get_catalog(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(tabs, request));
    co_return catalog_to_json(*CO_TRY(co_await get_permission_catalog(tab)));
}

// Compares name and icon of the groups with those of the last call and reports new and altered
// groups as "update". Groups that have disappeared are not reported here but in
// `notice_changed_groups`.
void tell_new_looks(Tab& tab, GroupTarget target) {
    auto& looks = tab.of_login<PermissionTabState>().group_looks[target];
    // Emptying the map first means that deleted groups do not stay in it.
    auto before = std::exchange(looks, {});
    for (auto& group : sorted_groups(session_groups(tab.session, target), target))
        looks[group.id] = {group.name, group.icon_id};
    // An empty `before` means that this is the first list, and that is no news for the pages. The
    // new looks are stored all the same, for the next comparison.
    if (before.empty() || !tab.session.is_connected()) return;
    for (auto& [id, look] : looks)
        if (auto known = before.find(id); known == before.end() || known->second != look)
            emit_groups_changed(tab, target, "update", id);
}

// After each change of a group, servers send a list of all groups. They do not say which group was deleted.
// So if a group that the program knows is missing in the list, this function requests all groups again.
Task<> notice_changed_groups(std::shared_ptr<Tab> tab, GroupTarget target) {
    // gives the server time to send the whole list of groups
    co_await tab->registry.runtime.sleep_for(milliseconds(200));
    // Comes after the pause, so one comparison covers all rows that arrived during it.
    tell_new_looks(*tab, target);
    // Takes the collected ids and leaves an empty set. `follow_groups` relies on this: the next
    // row finds the set empty and starts a new round.
    auto listed = std::exchange(tab->of_login<PermissionTabState>().listed_groups[target], {});
    auto& known = session_groups(tab->session, target);
    std::vector<std::int64_t> left_out;
    for (auto& group : known)
        if (!listed.contains(group.id)) left_out.push_back(group.id);
    // Guards against a loop, because the answer to the request below arrives as a list again and
    // would otherwise lead to further requests.
    auto& asks = tab->of_login<PermissionTabState>().asks_for_groups[target];
    // `std::exchange` has to be the last condition. It sets the flag, and if a later condition
    // ended the function, the flag would stay set and block all further requests.
    if (listed.empty() || left_out.empty() || !tab->session.is_connected() || std::exchange(asks, true))
        co_return Result<>();
    // Example: the session knows the groups 6, 7 and 8, and the server listed 6 and 8. Then
    // `left_out` is 7, and this request shows whether 7 is really gone.
    auto asked = co_await list_permission_groups(tab, target, true);
    // The state lasts only until the next login, so it is fetched anew after the wait.
    auto& state = tab->of_login<PermissionTabState>();
    state.asks_for_groups[target] = false;
    // `listed_groups` collects each list of groups that the server sends, also the answer to this request. So
    // clear it now. On a slow line the answer arrives in several parts, and the last part alone would look
    // like a new list in which groups are missing.
    state.listed_groups[target].clear();
    // Errors are passed on only after the flag and the set have been reset. Otherwise one failure
    // would block later requests.
    CO_TRY(std::move(asked));
    // A group that the fresh list contains again was only missing from an incomplete list and is
    // not reported.
    for (auto group : left_out)
        if (!known.find(group)) emit_groups_changed(*tab, target, "delete", group);
    co_return Result<>();
}

// Runs once for each row of a list. It collects the id for `notice_changed_groups` and reports a
// new sort id at once.
void follow_groups(Tab& tab, GroupTarget target, const PropertyMap& row) {
    auto group = group_record_from_row(row, target);
    // The program stores only a limited number of groups for each server. Ignore the others.
    if (!group || !session_groups(tab.session, target).find(group->id)) return;
    auto& listed = tab.of_login<PermissionTabState>().listed_groups[target];
    // Only the first row finds the set empty and starts the task; the following rows just add
    // their ids. So the check has to come before the insertion. `shared_from_this` keeps the tab
    // alive during the pause.
    if (listed.empty()) tab.registry.runtime.spawn(notice_changed_groups(tab.shared_from_this(), target));
    listed.insert(group->id);
    auto& sort_ids = tab.of_login<PermissionTabState>().group_sort_ids;
    // A group without an entry gets its current sort id, so the comparison below finds no
    // difference and sends no event.
    auto [known, is_new] = sort_ids.try_emplace({target, group->id}, group->sort_id);
    // Stores the new sort id and compares the old one in a single step: 10 followed by 20 sends an
    // event, 20 followed by 20 does not. Without a connection the number is only stored.
    if (std::exchange(known->second, group->sort_id) != group->sort_id && tab.session.is_connected())
        emit_groups_changed(tab, target, "update", group->id);
}

void follow_news(TabRegistry& tabs) {
    // The rows can arrive under the name of the command or with "notify" in front. Both are
    // handled alike.
    for (auto name : {"servergrouplist", "notifyservergrouplist"})
        tabs.follow(name, [](Tab& tab, const Command& news) {
            follow_groups(tab, GroupTarget::server, news.params);
        });
    for (auto name : {"channelgrouplist", "notifychannelgrouplist"})
        tabs.follow(name, [](Tab& tab, const Command& news) {
            follow_groups(tab, GroupTarget::channel, news.params);
        });
    tabs.follow("notifyclientneededpermissions", [](Tab& tab, const Command& news) {
        auto id = first_int(news.params, {"permid"}).value_or(0);
        auto& own = tab.of_login<PermissionTabState>().own;
        // The limit applies to new ids only. With 5000 stored values, a known permission is still
        // updated, while another id is ignored, so the map cannot grow further.
        if (id < 1 || (own.size() >= most_permissions && !own.contains(id))) return;
        // A missing value counts as 0. The name may be empty; `name_of` then depends on the
        // catalog.
        own[id] = {first_int(news.params, {"permvalue", "value"}).value_or(0),
                   limited_text(prop_text(news.params, "permsid"))};
        tell_own_changed(tab);
    });
}

// Tells whether a request names a group, channel or person to show. A request that only names its
// tab does not count, and the open window then keeps its choice.
bool names_holder(const Json& payload) {
    return std::ranges::any_of(std::array{"groupId", "channelId", "clientId", "clientDatabaseId"},
                               [&](auto key) { return !parameter_text(payload, key).empty(); });
}

}  // namespace

std::string permission_name(Tab& tab, std::int64_t id) {
    auto& names = tab.of_login<PermissionTabState>().names;
    // `find` and not `[]`, because asking for an unknown id must not add an empty name to the map.
    auto known = names.find(id);
    return known == names.end() ? std::string() : known->second;
}

// A value of 0 that the server has sent is returned as 0. Only an id without an entry gives none.
std::optional<std::int64_t> own_permission(Tab& tab, std::int64_t id) {
    auto& own = tab.of_login<PermissionTabState>().own;
    auto known = own.find(id);
    return known == own.end() ? std::nullopt : std::optional(known->second.value);
}

void add_permissions(Program& program) {
    TabRegistry& tabs = program.tabs;
    // Lets the connections look up the name of a permission by its id.
    program.connections.permission_name = permission_name;
    const WindowKind windows[] = {
        {.label = "permission-editor",
         .size = {1000, 700},
         .minimum = {800, 520},
         .title = "permissions.windowTitle",
         .parameters = {"tab", "groupId", "channelId", "clientId", "clientDatabaseId"},
         .for_server = true,
         .background = "#14161a",
         // If the permissions window is already open, it must show the group or person of this request. But a
         // window ignores a route (its view and its parameters) that is the same as the last one, even if the
         // user has chosen another group in the window since then. So each request adds a new number to the
         // route.
         .adapt =
             [times = 0](WindowRequest& opening, const IpcRequest& request) mutable {
                 // The counter lives in the closure and grows over all requests: the first adds
                 // "&asked=1", the second "&asked=2". Two equal requests therefore never produce
                 // the same route.
                 if (names_holder(request.payload)) opening.route += "&asked=" + std::to_string(++times);
             }},
        {.label = "permission-group-create",
         .size = {420, 320},
         .minimum = {360, 260},
         .title = "permissionGroup.createTitle",
         .parameters = {"target"},
         .for_server = true,
         .background = "#28282e"},
        {.label = "permission-group-rename",
         .size = {400, 220},
         .minimum = {340, 180},
         .title = "permissionGroup.renameTitle",
         .parameters = {"target", "groupId", {"name", text_at}},
         .for_server = true,
         .background = "#28282e"},
        {.label = "server-group-assignment",
         .size = {420, 480},
         .minimum = {360, 320},
         .title = "serverGroups.title",
         .parameters = {"clientId", "clientDatabaseId", {"nickname", text_at}, {"isSelf", parameter_as_flag}},
         .for_server = true,
         .background = "#28282e"},
    };
    for (const auto& window : windows) program.windows.add(window);
    follow_news(tabs);
    // All handlers share one signature, so a new request needs only a line in this table. The
    // stored function copies the handler but refers to `tabs`, which must exist as long as the
    // router can call it.
    for (auto [channel, handler] :
         std::initializer_list<std::pair<const char*, Task<Json> (*)(TabRegistry&, IpcRequest&)>>{
             {"permissions:get-own", get_own},
             {"permissions:get-catalog", get_catalog},
             {"permissions:list-groups", list_groups},
             {"permissions:create-group", create_group},
             {"permissions:rename-group", rename_group},
             {"permissions:delete-group", delete_group},
             {"permissions:copy-group", copy_group},
             {"permissions:copy-values", copy_values},
             {"permissions:list-values", list_values},
             {"permissions:set-value", set_value},
             {"permissions:remove-value", remove_value},
             {"permissions:add-group-client", add_group_client},
             {"permissions:remove-group-client", remove_group_client},
             {"permissions:list-group-clients", list_group_clients},
             {"permissions:resolve-client-database-id", resolve_client_database_id},
         })
        program.router.add(channel, [&tabs, handler](IpcRequest& request) { return handler(tabs, request); });
}

}  // namespace kq
