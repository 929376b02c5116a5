#pragma once

#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// The name of the person with this unique id in the server's database, or the id itself if the server knows
// no name.
boost::asio::awaitable<std::string> name_of_person(std::shared_ptr<Tab> tab, std::string unique_id);

}  // namespace kq
