#pragma once

#include "features/info/info.h"

namespace kq {

// What is known of them, the right to talk, descriptions, groups, and what the user says of himself.
void add_people_requests(Router& router, const Info& info);
// Moving, poking, kicking; the own name and channel.
void add_action_requests(Router& router, TabRegistry& registry);

}  // namespace kq
