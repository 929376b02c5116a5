#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>

#include "session/requests.h"

namespace kq {

// The passwords that the user has for the channels of a tab's server, as hashes: those with which he has come
// in, and those that he has given to a channel himself.
class ChannelPasswords {
  public:
    std::string of(const std::string& channel) const;  // by its id; "" = none

    // Sees every request before it is sent, and gives what to do with the server's answer. Who has come
    // through the door with a password need not say it again, neither at the door nor for what lies in the
    // room: there it is filled in.
    std::function<void(bool accepted)> look_at(Request& request);
    // The server tells of a channel that the user has made.
    void created(const PropertyMap& channel);

    // Came with the wish to connect.
    void came_with(const std::string& channel, const std::string& password);

  private:
    std::map<std::string, std::string> known;  // by channel id
    std::map<std::pair<std::string, std::string>, std::string>
        wanted;  // by parent and name: they have no id yet
};

}  // namespace kq
