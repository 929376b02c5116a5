#pragma once

#include "features/info/info.h"
#include "features/info/polled_view.h"
#include "runtime/one_for_all.h"

namespace kq {

// What this feature keeps of one login.
struct InfoState {
    std::string selected;  // the tree node that the pages' info panel shows
    Json shown;            // what they know of it
    OneForAll refreshes;
    bool is_reading = false;  // the description of the selected channel

    PropertyMap server;                          // "virtualserver_…", as far as the server has told
    std::map<std::int64_t, Json> needed_powers;  // by channel
    std::shared_ptr<PolledView> server_connection = std::make_shared<PolledView>();
    std::map<std::int64_t, std::shared_ptr<PolledView>> client_connections;
};

void keep_server_properties(Tab& tab, const PropertyMap& properties);  // never the password

// The view of the channel ("ch-5") or person ("u-7"); null for anything else.
Json node_view(const Info& info, const Tab& tab, std::string_view node);

void select_node(const Info& info, Tab& tab, std::string node);

// Tells the pages when the selected node looks different now. Costs little, however often it is called.
void refresh_panel(const Info& info, Tab& tab);

// What the server says of a channel now; the session learns it, too. A description that the user may not read
// is not there, while an empty one is.
Task<PropertyMap> ask_for_channel(const Info& info, std::shared_ptr<Tab> tab, std::int64_t cid);
// The session and the pages learn what has become of a channel.
void merge_channel(const Info& info, Tab& tab, std::int64_t cid, const PropertyMap& fresh);

using InfoRequests = std::unordered_map<std::string, Task<Json> (*)(const Info& info, IpcRequest& request)>;
extern const InfoRequests info_requests;
void add_requests(Router& router, const Info& info, const InfoRequests& requests);

}  // namespace kq
