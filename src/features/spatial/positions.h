#pragma once

#include <map>
#include <string>
#include <utility>

#include "base/json.h"
#include "voice/mixer.h"

namespace kq {

// Where the user has placed the people of one server around themselves. The coordinates of a place are `uiX`
// and `uiZ`. The user is at (0, 0) and looks towards negative `uiZ`. Positive `uiX` is to their right. Places
// are remembered by nickname, in "spatial-3d.json".
class Positions {
  public:
    explicit Positions(const Json& file);  // null = no places are stored

    void clear_clients();  // call it after a new login, which changes all client numbers
    // Handles a page's request about the places. Returns true if the stored file is outdated: then the caller
    // has to store what the function `file` returns now.
    bool change(const Json& request, const std::string& connection_id);

    const Json& state() const { return current; }  // for the pages
    // How loud each ear hears a client. This depends on the client's place. A client without a place gets the
    // last known place of the same nickname.
    StereoGains gains(const std::string& connection_id, std::uint16_t client_id,
                      const std::string& nickname) const;
    Json file() const;

  private:
    using Place = std::pair<double, double>;
    void remember(const Json& client);
    void put(Json& client, double x, double z);
    void merge(const Json& clients, bool seed);

    Json current;
    std::map<std::string, Place> remembered;  // by nickname, trimmed and in lower case
};

StereoGains stereo_gains(const Json& client);

}  // namespace kq
