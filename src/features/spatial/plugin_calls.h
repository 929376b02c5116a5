#pragma once

#include "features/plugins/plugins.h"
#include "features/spatial/scene.h"

namespace kq {

// Answers the calls with which plugins place people in the scene, such as "voice.setClientPose".
void serve_scene(Plugins& plugins, Scene& scene, TabRegistry& tabs);
Result<> change_scene(Scene& scene, TabRegistry& tabs, std::string_view op, const PluginCall& call);

}  // namespace kq
