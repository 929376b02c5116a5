#pragma once

#include <map>
#include <string>

#include "session/session.h"

namespace kq {

// For each unique id, the first server that has used it. The map's key is the id, converted by
// `file_name_from`. The value is the permanent key of that server.
using ServerIds = std::map<std::string, std::string>;

// What the connection knows about the server before the server sends any data about itself.
struct ProvenServer {
    std::string key;  // the permanent key that the server has proved to own; "" = none
    ServerIds ids;
};

// Returns the id under which the program knows a server. `told` is the unique id that the server reports. A
// server can report any id, also that of another server. But the program uses the id for icons, for example,
// and to decide who hears a whisper. So if `told` already belongs to another server, this function adds a
// text that is made from the server's own permanent key.
std::string own_server_id(Tab& tab, std::string told);

}  // namespace kq
