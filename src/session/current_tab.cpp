/*
 * Finds the tab that a page's request is about and acts on it. The lookups build on each other:
 * the first may give null, the second turns null into an error, and the third also demands a
 * connection. `carry_out` passes through all of them before it sends anything.
 */
#include "session/current_tab.h"

#include "session/properties.h"
#include "session/publication.h"

namespace kq {

// A named tab that is not found does not fall back to the active one, so a request cannot reach a
// different server.
std::shared_ptr<Tab> find_current_tab(const TabRegistry& registry, const IpcRequest& request) {
    return request.connection_id.empty() ? registry.active_tab() : registry.find(request.connection_id);
}

Result<std::shared_ptr<Tab>> current_tab(const TabRegistry& registry, const IpcRequest& request) {
    if (auto tab = find_current_tab(registry, request)) return tab;
    return fail("failure.noServer");
}

Result<std::shared_ptr<Tab>> connected_tab(const TabRegistry& registry, const IpcRequest& request) {
    auto tab = TRY(current_tab(registry, request));
    if (!tab->session.is_connected()) return fail("failure.noServer");
    return tab;
}

Task<Json> carry_out(TabRegistry& registry, IpcRequest& request, std::string command, Parameters params) {
    // The coroutine holds this shared pointer while it waits, so the tab object outlives its
    // removal from the registry.
    auto tab = CO_TRY(connected_tab(registry, request));
    CO_TRY(co_await send_if_logged_in(tab, std::move(command), std::move(params)));
    co_return nullptr;
}

bool update_group_property(Tab& tab, bool channel_group, std::int64_t group_id, const std::string& key,
                           std::int64_t value) {
    RecordList& groups = channel_group ? tab.session.channel_groups : tab.session.server_groups;
    auto group = groups.find(group_id);
    if (!group) return false;
    // Icon ids are compared as unsigned 32-bit numbers: a stored -1 equals a `value` of 4294967295
    // and counts as no change.
    auto present = key == "iconid" ? std::uint32_t(prop_signed(*group, key)) : prop_int(*group, key);
    if (present == value) return false;
    groups.set(group_id, key, std::to_string(value));
    if (tab.session.is_connected()) publish_session_state(tab);
    return true;
}

std::int64_t own_client_database_id(const Session& session) {
    auto client = session.clients.find(session.own_clid);
    return client ? prop_int(*client, "client_database_id") : 0;
}

}  // namespace kq
