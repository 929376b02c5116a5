#pragma once

#include "features/program.h"
#include "features/spatial/positions.h"
#include "features/spatial/scene.h"
#include "ipc/router.h"
#include "runtime/debouncer.h"

namespace kq {

// Spatial sound: where the user has placed the other people, and how near they are in a plugin's world. While
// a plugin leads, pages show the plugin's places and cannot change anything.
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
    Scope login;  // the login whose client numbers `positions` uses
    const std::function<void(Json)> keep;
    Debouncer news;
};

}  // namespace kq
