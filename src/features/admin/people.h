#pragma once

#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// Returns the name of the person with this unique id, from the server's database. If the server has no name,
// returns the id.
boost::asio::awaitable<std::string> name_of_person(std::shared_ptr<Tab> tab, std::string unique_id);

}  // namespace kq
