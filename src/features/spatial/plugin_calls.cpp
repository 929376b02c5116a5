#include "features/spatial/plugin_calls.h"

#include "features/plugins/connection_calls.h"
#include "features/plugins/voice_calls.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

// Returns the server that the plugin's call names. If the call names none, returns the server on which
// plugins place people around the user (see `Scene::server_of_scene`), or null if there is no such server.
Result<std::shared_ptr<Tab>> server_of_call(const Scene& scene, const TabRegistry& tabs,
                                            const Json& arguments) {
    if (trimmed_text_at(arguments, "connectionId").empty()) return scene.server_of_scene();
    return tab_of_call(tabs, arguments);
}

}  // namespace

Result<> change_scene(Scene& scene, TabRegistry& tabs, std::string_view op, const PluginCall& call) {
    auto& [plugin, arguments] = call;
    auto lead = [&scene, &leader = *plugin] {
        scene.lead(leader.scope, leader.manifest.id, leader.manifest.name);
    };
    auto pose = [&] {
        auto given = member(arguments, "pose");
        return read_pose(given ? *given : Json());
    };
    if (op == "voice.setSpatialEnabled") {
        flag_at(arguments, "enabled") ? lead() : scene.leave(plugin->scope);
    } else if (op == "voice.setListenerPose") {
        lead();
        scene.put_user(pose());
    } else if (op == "voice.resetSpatial") {
        scene.leave(plugin->scope);
        scene.clear();
    } else {
        auto client = TRY(client_of_call(arguments));
        auto tab = TRY(server_of_call(scene, tabs, arguments));
        if (op == "voice.clearClientPose") {
            if (tab) scene.forget(*tab, client);
            return {};
        }
        if (!tab) return fail("Nicht mit einem Server verbunden");
        lead();
        scene.put(plugin->scope, *tab, client, pose());
    }
    return {};
}

void serve_scene(Plugins& plugins, Scene& scene, TabRegistry& tabs) {
    for (std::string op : {"voice.setSpatialEnabled", "voice.setListenerPose", "voice.setClientPose",
                           "voice.clearClientPose", "voice.resetSpatial"})
        plugins.serve(op, [&scene, &tabs, op](PluginCall call) -> Task<Json> {
            CO_TRY(change_scene(scene, tabs, op, call));
            co_return Json();
        });
}

}  // namespace kq
