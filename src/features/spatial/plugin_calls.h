#pragma once

#include "features/plugins/plugins.h"
#include "features/spatial/scene.h"

namespace kq {

// By which plugins put people into the scene: "voice.setClientPose" and its like.
void serve_scene(Plugins& plugins, Scene& scene, TabRegistry& tabs);
Result<> change_scene(Scene& scene, TabRegistry& tabs, std::string_view op, const PluginCall& call);

}  // namespace kq
