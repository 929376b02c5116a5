#pragma once

#include <map>
#include <string>
#include <utility>

#include "base/json.h"
#include "voice/mixer.h"

namespace kq {

// Where the user has put the clients of one connection around himself: he stands at (0, 0) and looks towards
// negative uiZ, positive uiX is to his right. Positions are remembered by nickname, in "spatial-3d.json".
class Positions {
  public:
    explicit Positions(const Json& file);  // null = nothing remembered

    void forget_numbers();  // people have new ones from now on; their names stay
    // Carries out a page's request; true when the file has changed.
    bool change(const Json& request, const std::string& connection_id);

    const Json& state() const { return current; }  // as the pages see it
    // Where a client is heard: at his place, else where somebody of his name stood the last time.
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
