#pragma once

#include <map>
#include <string>

#include "session/session.h"

namespace kq {

// Which server was the first to use an id: from `plain_name` of the id to the server's lasting key.
using ServerIds = std::map<std::string, std::string>;

// What the connection knows about the server before the server tells anything about itself.
struct ProvenServer {
    std::string key;  // the lasting key that the server has proven to have; "" = none
    ServerIds ids;
};

// A server chooses its unique id itself, and much depends on that id: icons, and to whom the user whispers.
// If a server uses the id of another one, this gives it an id of its own.
std::string own_server_id(Tab& tab, std::string told);

}  // namespace kq
