#pragma once

#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// What the server's database calls the person with this unique id; the id itself when it knows nobody.
boost::asio::awaitable<std::string> name_of_person(std::shared_ptr<Tab> tab, std::string unique_id);

}  // namespace kq
