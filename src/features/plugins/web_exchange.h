#pragma once

#include "base/json.h"
#include "runtime/local_server.h"

namespace kq {

// Plugins serve pages on 127.0.0.1 with code that runs in their own page. These go there and back.

// A page of another site can reach this computer under a name of its own; such a request is not for the
// plugin.
bool is_for_this_computer(const LocalRequest& request);
Json exchange_for_page(std::uint16_t port, const LocalRequest& request);
LocalAnswer answer_from_page(const Json& reply);

std::string content_type(std::string_view file);  // by the end of its name

}  // namespace kq
