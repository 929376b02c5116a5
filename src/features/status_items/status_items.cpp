#include "base/files.h"
#include "base/log.h"
#include "features/features.h"
#include "features/program.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {
namespace {

constexpr std::string_view prefs_file = "status-bar-display-prefs.json";

const Json& usual_items() {
    static const Json items{{"nickname", true},
                            {"identity", false},
                            {"ping", false},
                            {"connectionQuality", true},
                            {"serverAddress", false}};
    return items;
}

// Whatever else somebody has written into the file stays there, and is served.
Json with_stored(const Json& stored) {
    Json prefs = usual_items();
    if (stored.is_object()) prefs.update(stored);
    return prefs;
}

Json patch_status_bar_prefs(const fs::path& data_dir, const Json& patch) {
    Json merged;
    auto change = [&](Json& stored) {
        stored = with_stored(stored);
        if (patch.is_object())
            for (auto& [name, value] : patch.items())
                if (usual_items().contains(name) && value.is_boolean()) stored[name] = value;
        merged = stored;
    };
    auto is_object = [](const Json& stored) { return stored.is_object(); };
    if (auto written = update_json_file(data_dir, prefs_file, change, is_object); !written) {
        log_warning("[status-bar] not stored: " + written.error().text);
        if (merged.is_null()) change(merged);
    }
    return merged;
}

}  // namespace

// Which items the status bar shows, as the user has chosen.
void add_status_items(Program& program) {
    Router& router = program.router;
    Runtime& runtime = program.runtime;
    Events& events = program.events;
    const fs::path& data_dir = program.data;
    router.add("app:get-status-bar-display-preferences", [&](IpcRequest&) -> Task<Json> {
        co_return co_await runtime.on_pool([&] { return with_stored(read_json_file(data_dir, prefs_file)); });
    });
    router.add("app:patch-status-bar-display-preferences", [&](IpcRequest& request) -> Task<Json> {
        Json prefs = CO_TRY(co_await runtime.on_pool(
            [&, patch = request.payload] { return patch_status_bar_prefs(data_dir, patch); }));
        emit_event(events, "app:on-status-bar-display-preferences-changed", prefs);
        co_return prefs;
    });
}

}  // namespace kq
