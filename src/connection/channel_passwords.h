#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>

#include "session/requests.h"

namespace kq {

// The channel passwords that the user knows on a tab's server, as hashes: those with which the user has
// entered channels, and those that the user has given to channels.
class ChannelPasswords {
  public:
    std::string of(const std::string& channel) const;  // by the channel's id; "" = none

    // Takes every request before it is sent, and fills in a password that is known. So the user need not
    // enter it again, neither to enter the channel nor for its files. Call the returned function once the
    // server has answered.
    std::function<void(bool accepted)> look_at(Request& request);
    // Call this when the server reports a channel that the user has created.
    void created(const PropertyMap& channel);

    // The password with which the user has entered a channel while connecting.
    void came_with(const std::string& channel, const std::string& password);

  private:
    std::map<std::string, std::string> known;  // by channel id
    std::map<std::pair<std::string, std::string>, std::string>
        wanted;  // passwords of new channels, by parent and name, since these channels have no id yet
};

}  // namespace kq
