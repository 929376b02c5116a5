#pragma once

#include "features/info/info.h"
#include "protocol/command.h"

namespace kq {

// The settings of a server as its form shows them, under their names in the protocol. Settings that the
// server has not sent have their default values. The password is left out; the form only says whether there
// is one.
Json server_form(const PropertyMap& server, const std::string& fallback_name);

// Returns the parameters of the command "serveredit": the settings that the user has changed in the form. If
// the password is "", it stays as it is. If it is null, the server's password is removed.
Result<Parameters> server_changes(const Json& form);

void add_server_form_requests(Router& router, const Info& info);

}  // namespace kq
