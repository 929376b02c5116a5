#pragma once

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// What the pages show of servers, channels and people.
struct Info {
    TabRegistry& tabs;
    std::string badge_service;  // has the pictures of badges
};
void add_info_requests(Router& router, const Info& info);  // lives as long as the router

}  // namespace kq
