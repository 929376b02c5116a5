#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>

#include "session/requests.h"

namespace kq {

// Stores the hashes of the channel passwords that the user knows on a tab's server: passwords with which they
// have entered a channel, and passwords that they have set for one.
class ChannelPasswords {
  public:
    std::string of(const std::string& channel) const;  // by channel id; "" = no known password

    // If the user knows the channel's password, adds it to a request that needs it. So they do not have to
    // enter it again to join the channel or to use its files. Call this for every request before it is sent,
    // and call the returned function when the server has answered.
    std::function<void(bool accepted)> fill_in(Request& request);
    // Call this when the server reports a channel that the user has created. The channel has an id now, so
    // its password, if any, is stored under this id.
    void created(const PropertyMap& channel);

    // Call this if the user has entered `channel` with `password` while connecting.
    void remember_first(const std::string& channel, const std::string& password);

  private:
    std::map<std::string, std::string> known;  // by channel id
    std::map<std::pair<std::string, std::string>, std::string>
        wanted;  // passwords of new channels, which have no id yet; by parent and name
};

}  // namespace kq
