#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/session.h"

namespace kq {

// Copies all valid properties of the virtual server into the session, and publishes them.
void apply_server_properties(Tab& tab, const PropertyMap& properties);
void reset_server_properties(Session& session);  // for a new login

// Applies the list of clients that the program requests after a login. If the server has already sent newer
// data about a client, the newer data are kept.
void apply_client_list(Tab& tab, const std::vector<PropertyMap>& clients);

std::string license_class_code(std::int64_t license_class);  // returns "none", "NPG", "CGL", "ATHP" or "ATS"

}  // namespace kq
