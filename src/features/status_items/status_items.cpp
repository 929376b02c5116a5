#include "base/files.h"
#include "features/features.h"
#include "features/program.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "session/settings.h"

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

// Returns which items the status bar shows, as the user has chosen. If the file with this choice has other
// members, they are kept and returned, too.
Json stored_items(const fs::path& data_dir) {
    Json prefs = usual_items();
    if (Json stored = read_json_file(data_dir, prefs_file); stored.is_object()) prefs.update(stored);
    return prefs;
}

Result<> store_items(const fs::path& data_dir, const Json& prefs) {
    auto is_object = [](const Json& stored) { return stored.is_object(); };
    TRY(update_json_file(data_dir, prefs_file, [&](Json& stored) { stored = prefs; }, is_object));
    return {};
}

}  // namespace

// Which items the status bar shows, as the user has chosen.
void add_status_items(Program& program) {
    Router& router = program.router;
    Events& events = program.events;
    auto prefs = std::make_shared<Json>(stored_items(program.data));
    auto keep = program.settings.keeper.file<Json>(
        [data_dir = program.data](const Json& newest) { return store_items(data_dir, newest); });
    router.add("app:get-status-bar-display-preferences",
               [prefs](IpcRequest&) -> Task<Json> { co_return *prefs; });
    router.add("app:patch-status-bar-display-preferences", [=, &events](IpcRequest& request) -> Task<Json> {
        if (request.payload.is_object())
            for (auto& [name, value] : request.payload.items())
                if (usual_items().contains(name) && value.is_boolean()) (*prefs)[name] = value;
        keep(*prefs);
        emit_event(events, "app:on-status-bar-display-preferences-changed", *prefs);
        co_return *prefs;
    });
}

}  // namespace kq
