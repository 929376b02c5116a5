#pragma once

#include <memory>
#include <string>

#include "ipc/router.h"

namespace kq {

struct ConnectOptions;
struct Connections;
struct Program;
struct Tab;
struct TabRegistry;
struct Windows;

// The identity with which a tab has connected.
struct UsedIdentity {
    std::string id;
};

// Requests about connections and tabs.

// Adds the request that connects to a server with one of the stored identities.
void add_connect_request(Router& router, Connections& connections, std::string client_version);
// Opens the tab for a new connection. It replaces the tab `old`, if there is one and it is still open.
// Otherwise it opens beside the other tabs.
std::shared_ptr<Tab> open_tab(TabRegistry& registry, const ConnectOptions& options, std::string label,
                              const std::shared_ptr<Tab>& old);
// Connects to the favourites that the user has marked for the start of the program. The main window's page
// gets the result of each connection as soon as the page is loaded. If a connection needs an answer from the
// user, that page asks the user.
Task<> connect_favourites(Windows& windows);
void add_favourites(Program& program);  // calls `connect_favourites` at the start
// Requests for the list of open tabs, for closing tabs, and for the quit message.
void add_tab_requests(Router& router, TabRegistry& registry);

}  // namespace kq
