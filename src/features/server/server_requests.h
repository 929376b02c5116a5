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

// As whom a tab has gone to its server.
struct UsedIdentity {
    std::string id;
};

// What the pages ask about the connections themselves.

// Connects with one of the stored identities.
void add_connect_request(Router& router, Connections& connections, std::string client_version);
// The tab for that, in the place of `old`, or beside the others when that is none or closed by now.
std::shared_ptr<Tab> open_tab(TabRegistry& registry, const ConnectOptions& options, std::string label,
                              const std::shared_ptr<Tab>& old);
// To the favourites that connect at the start. The main window's page hears how it went, once it is there:
// what takes a question, it asks.
Task<> connect_favourites(Windows& windows);
void add_favourites(Program& program);  // connects with them
// The open tabs, closing them, the quit message.
void add_tab_requests(Router& router, TabRegistry& registry);

}  // namespace kq
