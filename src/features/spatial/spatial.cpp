/*
 * Joins the user's own layout and the plugins' scene into one pair of gains per person, and
 * connects both to the voice feature, the pages and the file. Page requests change `positions`
 * only while no plugin leads. Changes from either side go through `show`, which sends the state
 * that is then in effect.
 */
#include "features/spatial/spatial.h"

#include "base/files.h"
#include "features/features.h"
#include "features/spatial/plugin_calls.h"
#include "features/voice/voice.h"
#include "features/windows/windows.h"
#include "session/current_tab.h"
#include "session/properties.h"

namespace kq {
namespace {

constexpr const char* places_file = "spatial-3d.json";
constexpr milliseconds between_events{100};

// Reads the stored places. A damaged file is renamed, so that it is not overwritten.
Json read_places(const fs::path& folder) {
    // The change function does nothing: the call is made for its check and for the content. A
    // failure gives null, which means no stored places.
    return update_json_file(
               folder, places_file, [](Json&) {}, [](const Json& file) { return file.is_object(); })
        .value_or(Json());
}

}  // namespace

// The scene's callback uses `tabs` and `news`, which are initialized after `scene`, so it must not
// run before this constructor has finished.
Spatial::Spatial(Program& program)
    : positions(read_places(program.data)),
      scene(program.tabs, [this] { show(); }),
      tabs(program.tabs),
      keep(program.settings.keeper.file<Json>([folder = program.data](const Json& places) {
          return write_json_file(folder, places_file, places);
      })) {}

// Both factors apply together: a left gain of 0.5 and a loudness of 0.25 give 0.125. While the
// scene is off, its factor is 1.
StereoGains Spatial::gains(Tab& tab, std::uint16_t client_id, const PropertyMap& client) const {
    auto place = positions.gains(tab.session.id, client_id, prop_text(client, "client_nickname"));
    auto loudness = float(scene.loudness_of(tab, client_id, client));
    return {place.left * loudness, place.right * loudness};
}

Json Spatial::state() const {
    return scene.is_led() ? scene.state() : positions.state();
}

Task<Json> Spatial::change(const IpcRequest& request) {
    if (scene.is_led()) co_return state();
    auto tab = find_current_tab(tabs, request);
    // The old numbers must go before the request is applied, or its entries could match people of
    // the previous login.
    if (tab && tab->login.token() != login.token()) {
        login = tab->login;
        positions.clear_clients();
    }
    bool file_changed = positions.change(request.payload, tab ? tab->session.id : "");
    show();
    if (file_changed) keep(positions.file());
    co_return state();
}

// Tells the pages of changes, but not more often than every 100 ms: games move people all the time.
void Spatial::show() {
    // `state` is read when the event is sent, so a delayed event carries the newest places.
    auto tell = [this] { emit_event(tabs.events, "voice:on-spatial-changed", state()); };
    news.act(tabs.runtime, tell, news.last() + between_events);
}

void add_spatial(Program& program) {
    // The callbacks below hold pointers and references to this object, so the program has to keep
    // it as long as they can be called.
    auto& spatial = program.keep<Spatial>(program);
    auto& voice = program.get<Voice>();
    voice.places.push_back(std::bind_front(&Spatial::gains, &spatial));
    voice.choices.push_back(std::bind_front(&Scene::ignore_until_placed, &spatial.scene));
    serve_scene(program.get<Plugins>(), spatial.scene, program.tabs);
    program.windows.add({"dialog-spatial-3d", {760, 600}, {600, 460}, "window.spatial3d"});

    program.router.add("voice:get-spatial-state",
                       [&spatial](IpcRequest&) -> Task<Json> { co_return spatial.state(); });
    program.router.add("voice:set-spatial-state",
                       [&spatial](IpcRequest& request) { return spatial.change(request); });
}

}  // namespace kq
