#pragma once

#include "features/plugins/plugins.h"
#include "features/spatial/scene.h"

namespace kq {

// Carries out plugin calls that place people around the user, such as "voice.setClientPose".
void serve_scene(Plugins& plugins, Scene& scene, TabRegistry& tabs);
Result<> change_scene(Scene& scene, TabRegistry& tabs, std::string_view op, const PluginCall& call);

}  // namespace kq
