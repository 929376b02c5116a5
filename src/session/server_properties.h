#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/session.h"

namespace kq {

// Takes over those properties of the virtual server that are there and readable, and publishes them.
void apply_server_properties(Tab& tab, const PropertyMap& properties);
void reset_server_properties(Session& session);  // at a new login

// Applies the list of clients that a new connection requests. Clients that have announced themselves
// meanwhile keep their newer data.
void apply_client_list(Tab& tab, const std::vector<PropertyMap>& clients);

std::string license_class_code(std::int64_t license_class);  // "none", "NPG", "CGL", "ATHP", "ATS"

}  // namespace kq
