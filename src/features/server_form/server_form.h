#pragma once

#include "features/info/info.h"
#include "protocol/command.h"

namespace kq {

// The settings of a server as its form shows them, under their names in the protocol. What the server has not
// told has its usual value; of the password it only says whether there is one.
Json server_form(const PropertyMap& server, const std::string& fallback_name);

// What to send with "serveredit" for the members that the user has changed. An empty password leaves the one
// that is set, null takes it away.
Result<Parameters> server_changes(const Json& form);

void add_server_form_requests(Router& router, const Info& info);

}  // namespace kq
