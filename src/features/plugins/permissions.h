#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kq {

// Whether a plugin's manifest can ask for this permission. Unknown permissions in a manifest are no error,
// and allow nothing.
bool is_known_plugin_permission(std::string_view permission);

// The permission that a plugin needs for a call. "" = none, nullopt = there is no such call.
// Calls like "fs.readFile" need no permission, so only their beginning "fs." is checked here. An unknown call
// like "fs.fly" fails later, when it is carried out.
std::optional<std::string_view> permission_for_call(std::string_view op);
// The permission that a plugin needs for events of this kind: "talk" needs "events.talk".
std::optional<std::string_view> permission_for_news(std::string_view kind);

std::string missing_permission_text(std::string_view plugin, std::string_view permission);

}  // namespace kq
