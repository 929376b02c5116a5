#include "session/settings.h"

#include "base/build_info.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::string_view file = "settings.json";

// Adds the default settings of a new installation. If there is already a "hwid", the installation is not new,
// and nothing is added.
void complete(Json& settings, const Json& usual) {
    if (!settings.is_object()) settings = Json::object();
    if (settings.contains("hwid")) return;
    for (auto& [name, value] : usual.items())
        if (!settings.contains(name)) settings[name] = value;
}

Json new_settings() {
    return {{"hwid", random_hex(32) + "," + random_hex(32)},
            {"updateChannel", build_channel},
            {"quitMessage", ""},
            {"bookmarks", Json::array()},
            {"nicknames", Json::array()},
            {"view", default_view_preferences()}};
}

}  // namespace

Settings::Settings(Runtime& runtime, fs::path folder_)
    : folder(std::move(folder_)), keeper(runtime), values(read_json_file(folder, file)) {
    const bool is_new = !values.is_object() || !values.contains("hwid");
    complete(values, new_settings());
    keep = keeper.file<Json>([folder = folder, begun = values](const Json& chosen) -> Result<> {
        auto change = [&](Json& stored) {
            complete(stored, begun);
            stored.update(chosen);
        };
        auto is_usable = [](const Json& stored) { return stored.is_object() || stored.is_null(); };
        TRY(update_json_file(folder, file, change, is_usable));
        return {};
    });
    if (is_new) keep(chosen);
}

void Settings::set(const std::string& name, Json value) {
    values[name] = chosen[name] = std::move(value);
    keep(chosen);
}

std::string update_channel(const Settings& settings) {
    return optional_text_at(settings.all(), "updateChannel").value_or(std::string(build_channel));
}

Json default_view_preferences() {
    return {{"showToolbar", true},      {"showServerTabs", true},     {"showStatusBar", true},
            {"showMasterVolume", true}, {"showHostBanner", true},     {"channelTreePoppedOut", false},
            {"showInfoPanel", true},    {"showSeasonalEffects", true}};
}

}  // namespace kq
