#pragma once

#include "features/program.h"
#include "features/spatial/positions.h"
#include "features/spatial/scene.h"
#include "ipc/router.h"
#include "runtime/one_for_all.h"

namespace kq {

// Where the others are heard: where the user has put them, and how near a plugin says they are. As long as a
// plugin leads, the pages see its places and change nothing.
class Spatial {
  public:
    explicit Spatial(Program& program);

    StereoGains gains(Tab& tab, std::uint16_t client_id, const PropertyMap& client) const;
    Json state() const;
    Task<Json> change(const IpcRequest& request);

    Positions positions;
    Scene scene;

  private:
    void show();

    TabRegistry& tabs;
    Scope login;  // whose people the positions speak of
    const std::function<void(Json)> keep;
    OneForAll news;
};

}  // namespace kq
