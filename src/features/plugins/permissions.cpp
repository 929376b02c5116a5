#include "features/plugins/permissions.h"

#include <algorithm>
#include <array>

namespace kq {
namespace {

constexpr std::array<std::string_view, 10> permissions{
    "connection.read", "connection.move", "connection.nickname", "voice.volume", "voice.spatial",
    "voice.whisper",   "voice.sound",     "events.talk",         "events.mute",  "events.connection"};

struct Guarded {
    std::string_view op, permission;
};
constexpr Guarded guarded[] = {
    {"connection.list", "connection.read"},       {"connection.state", "connection.read"},
    {"connection.serverUid", "connection.read"},  {"connection.findClient", "connection.read"},
    {"connection.move", "connection.move"},       {"connection.nickname", "connection.nickname"},
    {"voice.setClientVolume", "voice.volume"},    {"voice.setClientMuted", "voice.volume"},
    {"voice.setSpatialEnabled", "voice.spatial"}, {"voice.setListenerPose", "voice.spatial"},
    {"voice.setClientPose", "voice.spatial"},     {"voice.clearClientPose", "voice.spatial"},
    {"voice.resetSpatial", "voice.spatial"},      {"voice.setWhisperTargets", "voice.whisper"},
    {"voice.clearWhisper", "voice.whisper"},      {"voice.playSound", "voice.sound"},
    {"voice.stopSound", "voice.sound"},           {"voice.playTransmitSound", "voice.sound"},
    {"voice.stopTransmitSound", "voice.sound"},
};

constexpr std::string_view free_families[] = {"host.",   "fs.",       "http.",  "window.",
                                              "dialog.", "shortcut.", "shell.", "storage."};

}  // namespace

bool is_known_plugin_permission(std::string_view permission) {
    return std::ranges::find(permissions, permission) != permissions.end();
}

std::optional<std::string_view> permission_for_call(std::string_view op) {
    if (auto found = std::ranges::find(guarded, op, &Guarded::op); found != std::end(guarded))
        return found->permission;
    if (op == "log" || op == "events.subscribe" || op == "events.unsubscribe") return "";
    if (std::ranges::any_of(free_families, [&](auto family) { return op.starts_with(family); })) return "";
    return {};
}

std::optional<std::string_view> permission_for_news(std::string_view kind) {
    for (auto permission : permissions)
        if (permission.starts_with("events.") && permission.substr(7) == kind) return permission;
    return {};
}

std::string missing_permission_text(std::string_view plugin, std::string_view permission) {
    return "Plugin " + std::string(plugin) + " missing permission: " + std::string(permission);
}

}  // namespace kq
