#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// What the pages show of servers, channels and people.
struct Info {
    TabRegistry& tabs;
    std::string badge_service;  // address of the service with the pictures of badges
};
void add_info_requests(Router& router, const Info& info);  // `info` must live as long as the router

}  // namespace kq
