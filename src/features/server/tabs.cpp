/*
 * Answers the pages' requests about the open tabs: listing them, choosing the active one, reading
 * their state, and closing them. The handlers share one TabRegistry, which they hold by reference,
 * so it must exist as long as the router can call them. Requests that change the tabs publish the
 * new list and then the whole session of the tab that the request now leads to. The quit message
 * is kept in the registry's settings.
 */
#include "session/tabs.h"

#include "features/server/server_requests.h"
#include "session/current_tab.h"
#include "session/mute.h"
#include "session/publication.h"
#include "session/tab_losses.h"

namespace kq {
namespace {

// Closes the tab, and tells the pages which tab is active now.
void disconnect_tab(TabRegistry& registry, const IpcRequest& request, const std::shared_ptr<Tab>& left) {
    // The events below still have to name this tab after it has been closed.
    const std::string id = left->session.id;
    close_tab(registry, id);
    give_microphone_back(*left);
    publish_tabs(registry);
    // The search runs after the closing, so it can only find a tab that is still there. If it
    // finds one, the pages get that tab's session in place of the closed one.
    if (auto tab = find_current_tab(registry, request)) {
        publish_whole_session(*tab);
        return;
    }
    // With no tab to show, the pages get the state "disconnected" and an empty tree, so that they
    // do not keep showing the server that the user has left.
    emit_event(registry.events, "connection:on-state-changed",
               {{"state", "disconnected"}, {"connectionId", id}});
    emit_event(registry.events, "connection:on-tree-changed",
               {{"tree", Json::array()}, {"connectionId", id}});
}

}  // namespace

void add_tab_requests(Router& router, TabRegistry& registry) {
    router.add("connection:list",
               [&](IpcRequest&) -> Task<Json> { co_return connections_snapshot(registry); });

    router.add("connection:set-active", [&](IpcRequest& request) -> Task<Json> {
        auto id = request.text("connectionId");
        if (!registry.find(id)) co_return fail("Verbindung nicht gefunden");
        // look_away gets only the registry, so it must run while `active` still names the tab that
        // the user is leaving. Choosing the tab that is already active skips this step.
        if (registry.active != id) look_away(registry);
        registry.active = id;
        publish_tabs(registry);
        if (auto tab = find_current_tab(registry, request)) publish_whole_session(*tab);
        co_return connections_snapshot(registry);
    });

    router.add("connection:get-state", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        // Without a tab the answer is "disconnected", not a failure, so a page can ask before
        // there is any connection.
        co_return state_text(tab ? tab->session.state : TabState::disconnected);
    });
    router.add("connection:get-tree", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        co_return tab ? tree_json(*tab) : Json::array();
    });
    router.add("connection:get-server-info", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        co_return tab ? tab->last_server_info : Json();
    });

    // Returns what the user would lose by disconnecting a tab: unread private messages, a message that they
    // have begun to write, and file transfers. If the request names no tab, all tabs count.
    router.add("connection:get-losses", [&](IpcRequest& request) -> Task<Json> {
        // For example, two tabs with 2 and 3 unread messages give 5, and one draft in either tab
        // sets has_draft. An id that matches no tab gives zeros and false.
        TabLosses sum;
        for (auto id = request.text("connectionId"); auto& tab : registry.tabs) {
            if (!id.empty() && tab->session.id != id) continue;
            const auto& losses = tab->of<TabLosses>();
            sum.unread += losses.unread;
            sum.has_draft |= losses.has_draft;
            sum.files += losses.files;
        }
        co_return Json{{"unread", sum.unread}, {"hasDraft", sum.has_draft}, {"files", sum.files}};
    });
    router.add("connection:disconnect", [&](IpcRequest& request) -> Task<Json> {
        // If there is no tab to close, the answer is the same, so a repeated request does not
        // fail.
        if (auto tab = find_current_tab(registry, request)) disconnect_tab(registry, request, tab);
        co_return "disconnected";
    });
    router.add("connection:disconnect-all", [&](IpcRequest& request) -> Task<Json> {
        // Goes through a copy of the list, because closing tabs changes the registry while the
        // loop runs. The copied pointers also keep each tab alive until its turn is over.
        for (auto& tab : std::vector(registry.tabs)) disconnect_tab(registry, request, tab);
        co_return "disconnected";
    });

    router.add("connection:get-quit-message", [&](IpcRequest&) -> Task<Json> {
        auto* message = member(registry.settings.all(), "quitMessage");
        co_return message ? *message : Json("");
    });
    router.add("connection:set-quit-message", [&](IpcRequest& request) -> Task<Json> {
        registry.settings.set("quitMessage", request.text("message"));
        co_return nullptr;
    });
}

}  // namespace kq
