#pragma once

#include "features/program.h"
#include "features/spatial/positions.h"
#include "features/spatial/scene.h"
#include "ipc/router.h"
#include "runtime/debouncer.h"

namespace kq {

// Spatial sound: how loud each person is for each ear. This depends on where the user has placed the people,
// and on how near they are in a game, if a plugin reports that. While a plugin controls the places (see
// `Scene::lead`), pages only show them and cannot change anything.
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
    Scope login;  // the client numbers in `positions` are valid for this login
    const std::function<void(Json)> keep;
    Debouncer news;
};

}  // namespace kq
