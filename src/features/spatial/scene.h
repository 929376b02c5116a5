#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "runtime/values_by_owner.h"
#include "session/registry.h"

namespace kq {

// The position of a person in a plugin's scene, for example in a game. The height has no effect on the sound.
struct Pose {
    double x = 0, y = 0, z = 0;
    double yaw = 0;                // in degrees: 0 looks towards positive z, 90 towards positive x
    std::optional<double> range;   // how far the voice can be heard
    std::optional<double> volume;  // a fixed volume that does not depend on the distance
    std::optional<bool> alive;     // false = dead in the game, so nobody hears them
};
Pose read_pose(const Json& pose);
// a factor for the speaker's voice: 1 = unchanged
double loudness(const Pose& listener, const Pose& speaker);

// Plugins can tell where the user and other people are in a scene, for example in a game. Then near people
// are louder than distant ones. On the server that `server_of_scene` returns, people without a place are
// silent. The scene changes the sound only after a plugin has called `lead`, and until a plugin calls `leave`
// or the last plugin that has called `lead` ends. All plugins share one scene. When a plugin ends, the places
// that it has set disappear.
class Scene {
  public:
    // `changed` is called whenever the result of `state` may have changed.
    Scene(TabRegistry& tabs, std::function<void()> changed);

    void lead(const Scope& plugin, const std::string& id, const std::string& name);
    void leave(const Scope& plugin);  // people sound as usual until a plugin calls `lead` again
    void clear();                     // like `leave`, and removes all places
    void put_user(const Pose& pose);
    void put(const Scope& plugin, Tab& tab, std::uint16_t client_id, const Pose& pose);
    void forget(Tab& tab, std::uint16_t client_id);
    // Call this when the user has changed a person's volume or muted them. From then on the scene does not
    // change how loud this person is, until a plugin places them again.
    void ignore_until_placed(const std::string& unique_id);

    bool is_led() const { return !leaders.all().empty(); }
    // Returns the server whose people are in the scene. This is the server that hears the user's microphone.
    // If no server hears the user, it is the active tab's server, or, if plugins have placed people only on
    // other servers, one of those.
    std::shared_ptr<Tab> server_of_scene() const;
    double loudness_of(Tab& tab, std::uint16_t client_id, const PropertyMap& client) const;
    Json state() const;  // for the pages

  private:
    TabRegistry& tabs;
    const std::function<void()> changed;
    struct Leader {
        std::string id, name;
    };
    ValuesByOwner<Leader> leaders;  // the plugins that control the scene
    std::string last_leader;        // the id of the newest leader, also after it has ended
    bool is_on = false;
    Pose user;
    std::set<std::string> left_to_user;  // unique ids of people whose volume the user has set
};

}  // namespace kq
