#pragma once

#include "connection/server_nicknames.h"
#include "features/forum/account_file.h"
#include "ipc/router.h"

namespace kq {

// The short names that the user has given to servers. An outside service keeps them for the user's forum
// account.
struct OwnNicknames {
    Http http;
    ServerNicknames& directory;  // the short names of all users
    AccountFile& account;
    std::string service;  // base address; "" = there is none
};
// `nicknames` must live as long as the router
void add_nickname_requests(Router& router, OwnNicknames& nicknames);

}  // namespace kq
