#pragma once

#include <map>
#include <string>

#include "session/session.h"

namespace kq {

// Which server has used each unique id first. The map's key is the unique id, converted by `file_name_from`.
// The value is the server's permanent key.
using ServerIds = std::map<std::string, std::string>;

// What the connection knows about the server before the server sends any data about itself.
struct ProvenServer {
    std::string key;  // the permanent key that the server has proved to own; "" = none
    ServerIds ids;
};

// Returns the id by which the program recognises a server, for example to find its icons and to decide who
// hears a whisper. Usually this is `told`, the unique id that the server reports. But a server can also
// report the id of another server. So if `told` already belongs to another server, this function adds a text
// that is made from the server's own permanent key.
std::string own_server_id(Tab& tab, std::string told);

}  // namespace kq
