#pragma once

#include <optional>
#include <string>
#include <vector>

#include "features/activity/game_catalog.h"
#include "platform/desktop_windows.h"

namespace kq {

// Which activities the user wants to share.
struct ActivitySettings {
    bool share = true;
    bool games = true;
    bool music = true;
};
ActivitySettings read_activity_settings(const Json& settings);  // `settings` has all settings of the program

struct Activity {
    std::string kind;  // "game" or "music"
    std::string name;
    std::string details;  // for music: the artist and the title
    bool operator==(const Activity&) const = default;
};

// Finds the game with the topmost window, else the music that is playing. Skips what the user does not share.
std::optional<Activity> detect_activity(const std::vector<DesktopWindow>& windows,
                                        const ActivitySettings& wanted, const GameCatalog& catalog);

// Returns the activity as a text for the client's property "client_meta_data", which servers pass on to other
// users. `parse_activity_meta` reads this text. Empty = no activity.
std::string build_activity_meta(const std::optional<Activity>& activity);

}  // namespace kq
