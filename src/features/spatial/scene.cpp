/*
 * Computes how loud people are from the poses that plugins report, and describes the scene for the
 * pages. `leaders` says which plugins control the scene, while `is_on` says whether it affects the
 * sound; the two can differ after `leave`. Poses are stored per login of each tab, but the user's
 * own pose is shared by all servers. `loudness_of` combines these with the user's own choices in
 * `left_to_user`, and changes are reported through `changed`.
 */
#include "features/spatial/scene.h"

#include <cmath>
#include <map>
#include <numbers>

#include "base/log.h"
#include "session/properties.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

constexpr double usual_range = 22, least_range = 0.5, loudest = 1.6;

struct Place {
    Pose pose;
    std::string unique_id;
    Scope plugin;
};

// The places of people on one server, by client number. They are valid for one login. Servers reuse client
// numbers, so each place also contains the person's unique id: another person with the same number does not
// get the place.
struct Places {
    std::map<std::uint16_t, Place> all;

    // Places of ended plugins stay in the map but are not returned. The pointer leads into the
    // map, so use it before the entry is replaced or erased.
    const Pose* find(std::uint16_t id, const PropertyMap& client) const {
        auto place = all.find(id);
        if (place == all.end() || place->second.plugin.has_ended()) return nullptr;
        if (place->second.unique_id != prop_text(client, "client_unique_identifier")) return nullptr;
        return &place->second.pose;
    }
};

std::optional<double> finite_at(const Json& object, std::string_view key) {
    auto value = number_at(object, key);
    return value && std::isfinite(*value) ? value : std::nullopt;
}

template <class T>
Json or_null(const std::optional<T>& value) {
    return value ? Json(*value) : Json();
}

}  // namespace

// Missing or non-finite coordinates become 0, while optional members stay empty, so that
// `loudness` can tell "not given" from 0.
Pose read_pose(const Json& pose) {
    auto place = [&](const char* key) { return finite_at(pose, key).value_or(0); };
    auto alive = member(pose, "alive");
    return {.x = place("x"),
            .y = place("y"),
            .z = place("z"),
            .yaw = place("yawDeg"),
            .range = finite_at(pose, "voiceRange"),
            .volume = finite_at(pose, "volumeOverride"),
            .alive = alive && alive->is_boolean() ? std::optional(alive->get<bool>()) : std::nullopt};
}

// The checks go by priority: a dead speaker is silent even with a fixed volume, and a fixed volume
// ignores distance and direction.
double loudness(const Pose& listener, const Pose& speaker) {
    if (speaker.alive == false) return 0;
    if (speaker.volume) return std::clamp(*speaker.volume, 0.0, loudest);
    double x = speaker.x - listener.x, z = speaker.z - listener.z, distance = std::hypot(x, z);
    // The lower limit also keeps the division by `range` below valid if a plugin sends 0 or a
    // negative range.
    double range = std::max(speaker.range.value_or(usual_range), least_range);
    if (distance >= range) return 0;
    if (distance <= 0.0001) return 1;
    // The remainder brings the angle into -180 to 180. With a yaw of 350 and a speaker at 10
    // degrees, -340 becomes 20, so the speaker counts as nearly ahead.
    double bearing = std::remainder(std::atan2(x, z) * 180 / std::numbers::pi - listener.yaw, 360.0);
    // At distance 11 with the usual range 22, `nearness` is 0.5. A speaker straight ahead gets
    // 0.25, one straight behind 0.2125.
    double nearness = 1 - distance / range;
    return (1 - 0.15 * std::abs(bearing) / 180) * nearness * nearness;
}

Scene::Scene(TabRegistry& tabs_, std::function<void()> changed_)
    : tabs(tabs_),
      changed([this, tell = std::move(changed_)] {
          // The id is copied while a leader exists, because the log message below needs it when
          // `leaders` is already empty.
          if (is_led()) last_leader = leaders.last()->id;
          tell();
      }),
      leaders([this] {
          if (!is_led()) {
              log_info("[spatial] plugin lock off (by " + last_leader + ") — restoring gains");
              clear();
          }
          changed();
      }) {}

void Scene::lead(const Scope& plugin, const std::string& id, const std::string& name) {
    const bool was_led = is_led();
    // A plugin that calls `lead` again keeps its first entry, but still switches the scene back on
    // after a `leave`.
    if (!leaders.of(plugin)) leaders.set(plugin, {id, name});
    is_on = is_led();  // false if the plugin has ended meanwhile and no other plugin controls the scene
    if (is_on && !was_led) log_info("[spatial] plugin lock on (by " + id + ")");
    changed();
}

void Scene::leave(const Scope& plugin) {
    leaders.drop(plugin);
    if (!is_led()) left_to_user.clear();
    // This switches the sound effect off even if other plugins still lead. The places stay, so the
    // next `lead` can use them again.
    is_on = false;
    changed();
}

// Leaders are not removed here. If there are any, the pages stay locked after this call.
void Scene::clear() {
    for (auto& tab : tabs.tabs) tab->of_login<Places>().all.clear();
    left_to_user.clear();
    user = {};
    is_on = false;
    changed();
}

void Scene::put_user(const Pose& pose) {
    user = pose;
    changed();
}

void Scene::put(const Scope& plugin, Tab& tab, std::uint16_t client_id, const Pose& pose) {
    auto client = tab.session.clients.find(client_id);
    if (!client || plugin.has_ended()) return;
    auto unique_id = prop_text(*client, "client_unique_identifier");
    // This has to come before the next line, which moves `unique_id` away.
    left_to_user.erase(unique_id);
    tab.of_login<Places>().all[client_id] = {pose, std::move(unique_id), plugin};
    changed();
}

void Scene::forget(Tab& tab, std::uint16_t client_id) {
    tab.of_login<Places>().all.erase(client_id);
    changed();
}

void Scene::ignore_until_placed(const std::string& unique_id) {
    // Without a leader there is nothing to override, and a stored id would exempt this person from
    // a later scene.
    if (is_led()) left_to_user.insert(unique_id);
}

std::shared_ptr<Tab> Scene::server_of_scene() const {
    auto has_places = [](const std::shared_ptr<Tab>& tab) {
        return tab && tab->session.is_connected() && !tab->of_login<Places>().all.empty();
    };
    auto tab = speaking_tab(tabs);
    if (tabs.transmit || has_places(tab)) return tab;
    auto other = std::ranges::find_if(tabs.tabs, has_places);
    return other == tabs.tabs.end() ? tab : *other;
}

double Scene::loudness_of(Tab& tab, std::uint16_t client_id, const PropertyMap& client) const {
    if (!is_on || left_to_user.contains(prop_text(client, "client_unique_identifier"))) return 1;
    if (auto pose = tab.of_login<Places>().find(client_id, client)) return loudness(user, *pose);
    // A known client without a valid place is silent on the scene's server. On other servers, and
    // for clients missing from the list, the voice stays unchanged.
    return server_of_scene().get() == &tab && tab.session.clients.find(client_id) ? 0 : 1;
}

Json Scene::state() const {
    auto clients = Json::array(), names = Json::array();
    auto tab = server_of_scene();
    if (tab) {
        auto& places = tab->of_login<Places>();
        for (auto& [id, place] : places.all) {
            auto client = tab->session.clients.find(id);
            // The same check as in `loudness_of`, so pages do not see places that have no effect
            // on the sound.
            auto pose = client ? places.find(id, *client) : nullptr;
            if (!pose) continue;
            clients.push_back({{"clientId", id},
                               {"pose",
                                {{"x", pose->x},
                                 {"y", pose->y},
                                 {"z", pose->z},
                                 {"alive", or_null(pose->alive)},
                                 {"voiceRange", or_null(pose->range)},
                                 {"volumeOverride", or_null(pose->volume)}}}});
        }
    }
    for (auto& leader : leaders.all()) names.push_back(leader.value.name);
    // After one of two leaders calls `leave`, `enabled` is false while `pluginLocked` is still
    // true.
    return {{"clients", std::move(clients)},
            {"connectionId", tab ? tab->session.id : ""},
            {"enabled", is_on},
            {"listener", {{"x", user.x}, {"y", user.y}, {"z", user.z}, {"yawDeg", user.yaw}}},
            {"pluginLocked", is_led()},
            {"plugins", std::move(names)},
            {"source", is_on ? "plugin" : "none"}};
}

}  // namespace kq
