#pragma once

#include "features/info/info.h"

namespace kq {

// Requests about people: their properties, the right to talk, descriptions, groups, and the user's own
// status, such as "away".
void add_people_requests(Router& router, const Info& info);
// Requests to move, poke and kick people, and to change the user's own name and channel.
void add_action_requests(Router& router, TabRegistry& registry);

}  // namespace kq
