/*
 * Keeps the user's layout of people and turns a place into one gain per ear. `current` holds the
 * clients of one login by number, and `remembered` holds places by nickname, which outlive the
 * login and go into the file. Requests enter through `change`, which updates both stores by way of
 * `merge`, `put` and `remember`. `gains` searches the client list first and then falls back to the
 * nickname's remembered place.
 */
#include "features/spatial/positions.h"

#include <cmath>
#include <numbers>
#include <set>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr double edge = 10;

double clamp_place(double value) {
    return clamp_finite(value, -edge, edge);
}

std::optional<double> coordinate(const Json& client, std::string_view key) {
    auto value = number_at(client, key);
    return value && std::isfinite(*value) ? value : std::nullopt;
}

// Numbers outside 1 to 65535 give no id, because the cast to 16 bits would wrap: 65537 would
// become client 1.
std::optional<std::uint16_t> client_id(const Json& client) {
    auto id = integer_at(client, "clientId");
    if (!id || *id < 1 || *id > 65535) return {};
    return std::uint16_t(*id);
}

std::string nickname_key(const Json& client) {
    return lower(trim(text_at(client, "nickname")));
}

}  // namespace

Positions::Positions(const Json& file) {
    current = {
        {"enabled", flag_at(file, "enabled")},
        {"source", "none"},
        {"listener", {{"x", 0}, {"y", 0}, {"z", 0}, {"yawDeg", 0}}},
        {"clients", Json::array()},
        {"pluginLocked", false},
    };
    if (auto placements = member(file, "placements"); placements && placements->is_array())
        for (const Json& placement : *placements) remember(placement);
}

// An empty nickname or a missing coordinate leaves the remembered place as it was. People with the
// same nickname share one entry, and the latest call wins.
void Positions::remember(const Json& client) {
    std::string key = nickname_key(client);
    auto x = coordinate(client, "uiX"), z = coordinate(client, "uiZ");
    if (!key.empty() && x && z) remembered[key] = {clamp_place(*x), clamp_place(*z)};
}

void Positions::put(Json& client, double x, double z) {
    client["uiX"] = clamp_place(x);
    client["uiZ"] = clamp_place(z);
    remember(client);
}

void Positions::clear_clients() {
    current["clients"] = Json::array();
}

// The order matters: people are removed first, then merged, then arranged, so `centerAll` and
// `arrangeAroundMe` also move those who arrive in the same request.
bool Positions::change(const Json& request, const std::string& connection_id) {
    auto before = remembered;
    Json& clients = current["clients"];
    if (flag_at(request, "reset")) clients = Json::array();
    auto enabled = member(request, "enabled");
    if (enabled && enabled->is_boolean()) current["enabled"] = *enabled;
    if (auto wanted = member(request, "clients"); wanted && wanted->is_array()) {
        if (flag_at(request, "prune")) {
            std::set<std::optional<std::uint16_t>> kept;
            for (const Json& client : *wanted) kept.insert(client_id(client));
            // All entries without a valid number share this one empty value. It must not count as
            // a number to keep.
            kept.erase(std::nullopt);
            Json left = Json::array();
            for (Json& client : clients)
                if (kept.contains(client_id(client))) left.push_back(std::move(client));
            clients = std::move(left);
        }
        merge(*wanted, flag_at(request, "seed"));
    }
    if (flag_at(request, "centerAll"))
        for (Json& client : clients) put(client, 0, 0);
    if (request.is_object() && request.contains("arrangeAroundMe")) {
        const Json& circle = request["arrangeAroundMe"];
        double radius = clamp_finite(coordinate(circle, "radius").value_or(5), 0.5, edge);
        // With the defaults, radius 5 and step 25, the first person is straight ahead at (0, -5)
        // and the second at about (2.11, -4.53). The minimum of 1 degree prevents a step of 0,
        // which would put everybody on one spot.
        double step = std::max(coordinate(circle, "angleStep").value_or(25), 1.0) * std::numbers::pi / 180;
        double angle = 0;
        for (Json& client : clients) {
            put(client, std::sin(angle) * radius, -std::cos(angle) * radius);
            angle += step;
        }
    }
    if (!connection_id.empty()) current["connection"] = connection_id;
    // The client list is not compared, because the file does not contain it. A request with
    // `enabled` counts as a change even if the value stays the same.
    return remembered != before || (request.is_object() && request.contains("enabled"));
}

// Stores the places of people that a page has sent. With `seed`, these places are only default values: people
// who already have a place keep it, and new people get the last known place of their nickname, if there is
// one.
void Positions::merge(const Json& entries, bool seed) {
    Json& clients = current["clients"];
    for (const Json& entry : entries) {
        auto id = client_id(entry);
        if (!id) continue;
        auto nickname = optional_text_at(entry, "nickname");
        auto x = coordinate(entry, "uiX"), z = coordinate(entry, "uiZ");
        auto known =
            std::ranges::find_if(clients, [&](const Json& client) { return client_id(client) == id; });
        if (known != clients.end()) {
            if (nickname) (*known)["nickname"] = *nickname;
            if (seed) continue;
            // A move needs both coordinates. Otherwise the old place stays, and is remembered
            // again because the nickname may be new.
            if (x && z)
                put(*known, *x, *z);
            else
                remember(*known);
            continue;
        }
        Json client{{"clientId", *id},
                    {"nickname", nullptr},
                    {"uiX", clamp_place(x.value_or(0))},
                    {"uiZ", clamp_place(z.value_or(0))}};
        if (nickname) client["nickname"] = *nickname;
        if (auto place = remembered.find(nickname_key(client)); seed && place != remembered.end()) {
            client["uiX"] = place->second.first;
            client["uiZ"] = place->second.second;
        }
        // A seeded place is not remembered, so a default such as (0, 0) does not reach the file.
        if (!seed) remember(client);
        clients.push_back(std::move(client));
    }
}

StereoGains Positions::gains(const std::string& connection_id, std::uint16_t id,
                             const std::string& nickname) const {
    if (!flag_at(current, "enabled")) return {};
    std::string name = lower(trim(nickname));
    // Client numbers mean something only on the connection they came from. A known nickname must
    // match as well. Otherwise the search goes on by nickname.
    if (text_at(current, "connection") == connection_id)
        for (const Json& client : current["clients"])
            if (client_id(client) == id && (client["nickname"].is_null() || nickname_key(client) == name))
                return stereo_gains(client);
    auto place = remembered.find(name);
    if (place == remembered.end()) return {};
    return stereo_gains({{"uiX", place->second.first}, {"uiZ", place->second.second}});
}

Json Positions::file() const {
    Json placements = Json::array();
    for (auto& [nickname, place] : remembered)
        placements.push_back({{"nickname", nickname}, {"uiX", place.first}, {"uiZ", place.second}});
    return {{"enabled", current["enabled"]}, {"placements", std::move(placements)}};
}

StereoGains stereo_gains(const Json& client) {
    double x = clamp_place(coordinate(client, "uiX").value_or(0)),
           z = clamp_place(coordinate(client, "uiZ").value_or(0));
    double distance = std::hypot(x, z);
    // Here a direction has no meaning: for (0, 0), `atan2` would get 0 and -0 and report straight
    // behind.
    if (distance < 0.001) return {};
    double bearing = std::atan2(x, -z);  // 0 = ahead, positive to the right
    double side = std::sin(bearing);
    double near = std::max(1 - distance / 16, 0.0);
    // At (4, 0), `near` is 0.75 and the bearing a quarter turn, so the loudness is 0.5625 * 0.925,
    // about 0.52. The right ear gets all of it, the left ear 20 percent, about 0.10. The minimum
    // 0.12 takes effect only beyond a distance of about 10.5, near the corners of the area.
    double loudness =
        std::max(near * near, 0.12) * (0.85 + 0.15 * (1 - std::abs(bearing) / std::numbers::pi));
    return {float(loudness * (1 - 0.8 * std::max(side, 0.0))),
            float(loudness * (1 - 0.8 * std::max(-side, 0.0)))};
}

}  // namespace kq
