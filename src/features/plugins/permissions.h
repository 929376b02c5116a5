#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kq {

// What a plugin's manifest can ask for. Unknown names are allowed and open nothing.
bool is_known_plugin_permission(std::string_view permission);

// What a call needs: "" = nothing, none = there is no such call. Whether one with a known beginning exists,
// like "fs.fly", whoever carries it out says.
std::optional<std::string_view> permission_for_call(std::string_view op);
// For news of a kind: "talk" needs "events.talk".
std::optional<std::string_view> permission_for_news(std::string_view kind);

std::string missing_permission_text(std::string_view plugin, std::string_view permission);

}  // namespace kq
