#pragma once

#include "ipc/router.h"

namespace kq {

struct Connections;
struct Program;
struct TabRegistry;
struct Windows;

// What the pages ask about the connections themselves.

// Connects with one of the stored identities.
void add_connect_request(Router& router, Connections& connections, std::string client_version);
// To the favourites that connect at the start. The main window's page hears how it went, once it is there:
// what takes a question, it asks.
Task<> connect_favourites(Windows& windows);
void add_favourites(Program& program);  // connects with them
// The open tabs, closing them, the quit message.
void add_tab_requests(Router& router, TabRegistry& registry);

}  // namespace kq
