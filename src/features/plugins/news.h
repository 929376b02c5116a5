#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "features/plugins/plugins.h"
#include "session/registry.h"

namespace kq {

// Events for plugins about the active tab: whether it is connected, whether the user's microphone and sound
// are muted, who is talking. The tab is watched only while a plugin has subscribed to such events.
void serve_news(Plugins& plugins, TabRegistry& tabs);

// What the last events have told plugins about the active tab.
struct TabSnapshot {
    std::string tab;
    bool connected = false, microphone_muted = false, sound_muted = false;
    std::map<std::int64_t, std::string> talking;  // client id to nickname
    bool operator==(const TabSnapshot&) const = default;
};
// Compares the active tab with `last`, and then updates `last`. Returns an event for each change, as a pair
// of the event's kind and its content.
std::vector<std::pair<std::string, Json>> take_news(TabSnapshot& last, const Tab* active);

}  // namespace kq
