#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "features/plugins/plugins.h"
#include "session/registry.h"

namespace kq {

// What plugins hear of the active tab: whether it is connected, the user's switches, who talks. Looked at
// only while one of them follows any of it.
void serve_news(Plugins& plugins, TabRegistry& tabs);

// What they have heard last.
struct PluginNews {
    std::string tab;
    bool connected = false, microphone_muted = false, sound_muted = false;
    std::map<std::int64_t, std::string> talking;  // client to name
    bool operator==(const PluginNews&) const = default;
};
// Brings it up to date; gives the kinds and contents of what is new.
std::vector<std::pair<std::string, Json>> take_news(PluginNews& last, const Tab* active);

}  // namespace kq
