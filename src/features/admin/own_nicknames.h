#pragma once

#include "connection/server_nicknames.h"
#include "ipc/router.h"

namespace kq {

// The short names that the user has given to servers, kept by an outside service for his forum account.
struct OwnNicknames {
    Runtime& runtime;
    Http http;
    ServerNicknames& directory;  // knows everybody's
    fs::path data_dir;           // "forum.json" there has the key of his login
    std::string service;         // base address; "" = there is none
};
void add_nickname_requests(Router& router, OwnNicknames& nicknames);  // lives as long as the router

}  // namespace kq
