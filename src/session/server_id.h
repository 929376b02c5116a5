#pragma once

#include <map>
#include <string>

#include "session/session.h"

namespace kq {

// Stores which server was the first to use an id. The key is `file_name_from` of the id, the value is the
// server's permanent key.
using ServerIds = std::map<std::string, std::string>;

// What the connection knows about the server before the server sends any data about itself.
struct ProvenServer {
    std::string key;  // the permanent key that the server has proved to own; "" = none
    ServerIds ids;
};

// A server chooses its own unique id, and the program uses that id for much: for icons, for example, and to
// decide who hears a whisper. If a server uses the id of another one, this function adds the id of the
// server's own key to it.
std::string own_server_id(Tab& tab, std::string told);

}  // namespace kq
