#pragma once

#include <map>
#include <string>

#include "session/session.h"

namespace kq {

// By whom an id was used first: by plain_name of the id, the server's lasting key.
using ServerIds = std::map<std::string, std::string>;

// What the connection knows of the server before that says anything.
struct ProvenServer {
    std::string key;  // "" = nothing is proven
    ServerIds ids;
};

// A server tells its unique id itself, and much goes by that: icons, who is whispered to. So whoever calls
// himself by the id of another gets one that is his own.
std::string own_server_id(Tab& tab, std::string told);

}  // namespace kq
