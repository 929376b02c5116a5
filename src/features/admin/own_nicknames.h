#pragma once

#include "connection/server_nicknames.h"
#include "features/forum/account_file.h"
#include "ipc/router.h"

namespace kq {

// The short names that the user has given to servers, kept by an outside service for his forum account.
struct OwnNicknames {
    Http http;
    ServerNicknames& directory;  // knows everybody's
    AccountFile& account;
    std::string service;  // base address; "" = there is none
};
void add_nickname_requests(Router& router, OwnNicknames& nicknames);  // lives as long as the router

}  // namespace kq
