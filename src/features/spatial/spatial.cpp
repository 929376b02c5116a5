#include "base/files.h"
#include "features/features.h"
#include "features/program.h"
#include "features/spatial/positions.h"
#include "features/voice/voice.h"
#include "features/windows/windows.h"
#include "session/current_tab.h"

namespace kq {
namespace {

constexpr const char* places_file = "spatial-3d.json";

// What cannot be understood is kept aside.
Json read_places(const fs::path& folder) {
    return update_json_file(
               folder, places_file, [](Json&) {}, [](const Json& file) { return file.is_object(); })
        .value_or(Json());
}

struct Spatial {
    explicit Spatial(Program& program)
        : positions(read_places(program.data)),
          file(program.runtime, [folder = program.data](const Json& places) {
              return write_json_file(folder, places_file, places);
          }) {}

    Positions positions;
    Saver<Json> file;
};

}  // namespace

void add_spatial(Program& program) {
    auto& spatial = program.keep<Spatial>(program);
    program.get<Voice>().places.push_back([&spatial](auto& tab, auto client_id, auto& client) {
        return spatial.positions.gains(tab.session.id, client_id, prop_text(client, "client_nickname"));
    });
    program.windows.add({"dialog-spatial-3d", {760, 600}, {600, 460}, "window.spatial3d"});

    program.router.add("voice:get-spatial-state",
                       [&spatial](IpcRequest&) -> Task<Json> { co_return spatial.positions.state(); });
    program.router.add("voice:set-spatial-state", [&program, &spatial](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(program.tabs, request);
        bool file_changed = spatial.positions.change(request.payload, tab ? tab->session.id : "");
        Json state = spatial.positions.state();
        emit_event(program.events, "voice:on-spatial-changed", state);
        if (file_changed) CO_TRY(co_await spatial.file.save(spatial.positions.file()));
        co_return state;
    });
}

}  // namespace kq
