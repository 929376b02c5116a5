#pragma once

#include "features/info/info.h"
#include "features/info/polled_view.h"
#include "runtime/debouncer.h"

namespace kq {

// The state of the info panel for one login.
struct InfoState {
    std::string selected;  // the tree node that the pages' info panel shows
    Json shown;            // the view of the selected node that pages have received last
    Debouncer refreshes;
    bool is_reading = false;  // true while the request for a changed description waits (debounce)

    PropertyMap server;                          // the properties "virtualserver_…" that the server has sent
    std::map<std::int64_t, Json> needed_powers;  // by channel
    std::shared_ptr<PolledView> server_connection = std::make_shared<PolledView>();
    std::map<std::int64_t, std::shared_ptr<PolledView>> client_connections;
};

void keep_server_properties(Tab& tab, const PropertyMap& properties);  // without the password

// What the info panel shows of a node in the tree: a channel ("ch-5") or a person ("u-7"). null for any other
// node.
Json node_view(const Info& info, const Tab& tab, std::string_view node);

void select_node(const Info& info, Tab& tab, std::string node);

// Tells the pages if the selected node looks different now. It is debounced, so it may be called often.
void refresh_panel(const Info& info, Tab& tab);

// Asks the server for a channel's properties, and updates the session with them. If the user may not read the
// description, the result has no description. If the channel has no description, it is "".
Task<PropertyMap> ask_for_channel(const Info& info, std::shared_ptr<Tab> tab, std::int64_t cid);
// Updates the session and the pages with new properties of a channel.
void merge_channel(const Info& info, Tab& tab, std::int64_t cid, const PropertyMap& fresh);

using InfoRequests = std::unordered_map<std::string, Task<Json> (*)(const Info& info, IpcRequest& request)>;
extern const InfoRequests info_requests;
void add_requests(Router& router, const Info& info, const InfoRequests& requests);

}  // namespace kq
