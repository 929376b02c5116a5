#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "runtime/wishes.h"
#include "session/registry.h"

namespace kq {

// Where somebody is in a plugin's world, like a game. Height changes nothing.
struct Pose {
    double x = 0, y = 0, z = 0;
    double yaw = 0;                // in degrees: 0 looks towards positive z, 90 towards positive x
    std::optional<double> range;   // of his voice
    std::optional<double> volume;  // in place of what the distance says
    std::optional<bool> alive;     // the dead are silent
};
Pose read_pose(const Json& pose);
double loudness(const Pose& listener, const Pose& speaker);  // 1 = as the user hears him anyway

// Where plugins put the user and the others: whoever is near is louder. While a plugin leads, those on the
// server that hears the user are silent until they have a place. All plugins share one scene; what one has
// put there goes with it.
class Scene {
  public:
    // `changed`: what state() tells.
    Scene(TabRegistry& tabs, std::function<void()> changed);

    void lead(const Scope& plugin, const std::string& name);
    void leave(const Scope& plugin);  // everybody sounds as before, until a plugin leads again
    void clear();                     // the same, and nobody has a place any more
    void put_user(const Pose& pose);
    void put(const Scope& plugin, Tab& tab, std::uint16_t client_id, const Pose& pose);
    void forget(Tab& tab, std::uint16_t client_id);
    // The user has said how he hears this person, which holds until a plugin puts him somewhere.
    void leave_to_user(const std::string& unique_id);

    bool is_led() const { return !leaders.all().empty(); }
    // The server that the scene is about: that which hears the user, and when he has muted himself, where
    // people stand.
    std::shared_ptr<Tab> stage() const;
    double loudness_of(Tab& tab, std::uint16_t client_id, const PropertyMap& client) const;
    Json state() const;  // for the pages

  private:
    TabRegistry& tabs;
    const std::function<void()> changed;
    Wishes<std::string> leaders;  // their names
    bool is_on = false;
    Pose user;
    std::set<std::string> left_to_user;  // unique ids
};

}  // namespace kq
