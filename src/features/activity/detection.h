#pragma once

#include <optional>
#include <string>
#include <vector>

#include "features/activity/game_catalog.h"
#include "platform/desktop_windows.h"

namespace kq {

// What the user wants others to know.
struct ActivitySettings {
    bool share = true;
    bool games = true;
    bool music = true;
};
ActivitySettings read_activity_settings(const Json& settings);  // all settings

struct Activity {
    std::string kind;  // "game" or "music"
    std::string name;
    std::string details;  // of music: who plays what
    bool operator==(const Activity&) const = default;
};

// The topmost game, else the music. Nothing is looked at that the user does not share.
std::optional<Activity> detect_activity(const std::vector<DesktopWindow>& windows,
                                        const ActivitySettings& wanted, const GameCatalog& catalog);

// As the servers pass it on, in "client_meta_data"; parse_activity_meta reads it. Empty without an activity.
std::string build_activity_meta(const std::optional<Activity>& activity);

}  // namespace kq
