#include "base/settings.h"

#include <fmt/format.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/build_info.h"
#include "base/log.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::string_view settings_file = "settings.json";

fs::path folder_from(const char* variable) {
    const char* value = std::getenv(variable);
    return value ? value : "";
}

fs::path home_folder() {
    if (auto home = folder_from("HOME"); home.is_absolute()) return home;
    const passwd* user = ::getpwuid(::getuid());
    return user ? user->pw_dir : "/";
}

void add_missing_settings(Json& settings) {
    if (settings.is_null()) settings = Json::object();
    if (!settings.contains("hwid")) settings["hwid"] = random_hex(32) + "," + random_hex(32);
    Json defaults{{"updateChannel", build_channel},
                  {"quitMessage", ""},
                  {"bookmarks", Json::array()},
                  {"nicknames", Json::array()},
                  {"view", default_view_preferences()}};
    for (auto& [name, value] : defaults.items())
        if (!settings.contains(name)) settings[name] = value;
}

}  // namespace

fs::path data_dir() {
    fs::path folder = folder_from("TALVORI_KQ_DATA");
    if (folder.empty()) folder = user_data_folder() / product_name;
    std::error_code ignored;
    fs::create_directories(folder.parent_path(), ignored);
    ::mkdir(folder.c_str(), 0700);
    for (const char* name : {"logs", "plugins", "themes", "soundpacks", "icons", "downloads"})
        fs::create_directories(folder / name, ignored);
    return folder;
}

fs::path user_data_folder() {
    fs::path folder = folder_from("XDG_DATA_HOME");
    return folder.is_absolute() ? folder : home_folder() / ".local/share";
}

fs::path config_folder() {
    fs::path folder = folder_from("XDG_CONFIG_HOME");
    return folder.is_absolute() ? folder : home_folder() / ".config";
}

fs::path session_place(const fs::path& data_dir) {
    const fs::path session = folder_from("XDG_RUNTIME_DIR");
    struct stat folder{}, data{};
    bool is_private = session.is_absolute() && ::stat(session.c_str(), &folder) == 0 &&
                      S_ISDIR(folder.st_mode) && folder.st_uid == ::geteuid() && (folder.st_mode & 077) == 0;
    if (!is_private || ::stat(data_dir.c_str(), &data) != 0) return data_dir / "talvori-kq.socket";
    return session / fmt::format("talvori-kq-{:x}-{:x}.socket", data.st_dev, data.st_ino);
}

Json load_settings(const fs::path& data_dir) {
    Json settings = read_json_file(data_dir, settings_file);
    if (settings.is_object() && settings.contains("hwid")) return settings;
    auto is_settings = [](const Json& value) { return value.is_object() || value.is_null(); };
    if (auto stored = update_json_file(data_dir, settings_file, add_missing_settings, is_settings))
        return std::move(*stored);
    log_warning("[main] the settings cannot be read or stored; this run uses its own");
    Json own;
    add_missing_settings(own);
    return own;
}

Json default_view_preferences() {
    return {{"showToolbar", true},      {"showServerTabs", true},     {"showStatusBar", true},
            {"showMasterVolume", true}, {"showHostBanner", true},     {"channelTreePoppedOut", false},
            {"showInfoPanel", true},    {"showSeasonalEffects", true}};
}

std::string update_channel(const Json& settings) {
    return optional_text_at(settings, "updateChannel").value_or(std::string(build_channel));
}

Services read_services(const Json& settings) {
    return read_services(settings, build_services);
}

Services read_services(const Json& settings, std::string_view of_build) {
    const Json* own = member(settings, "services");
    const Json others = parse_json(of_build).value_or(nullptr);
    auto value = [&](std::string_view name) {
        auto chosen = own ? trimmed_text_at(*own, name) : "";
        return chosen.empty() ? text_at(others, name) : chosen;
    };
    auto without_end = [](std::string_view address) {
        address = trim(address);
        while (address.ends_with('/')) address.remove_suffix(1);
        return std::string(address);
    };
    auto address = [&](std::string_view name) { return without_end(value(name)); };
    const char* variable = std::getenv("TALVORI_NEWS_TICKER_URL");
    auto news = without_end(variable ? variable : "");
    auto updates = address("updates");
    return {.forum = address("forum"),
            .forum_keys = value("forumKeys"),
            .server_list = address("serverList"),
            .updates = updates.empty() ? std::string(update_service) : updates,
            .news = news.empty() ? address("news") : news,
            .catalog = address("catalog"),
            .licence = address("licence"),
            .reports = address("reports"),
            .games = address("games"),
            .nicknames = address("nicknames"),
            .videos = address("videos")};
}

Result<std::string> service_url(const std::string& service, std::string_view path) {
    if (service.empty()) return fail("failure.serviceMissing");
    return service + std::string(path);
}

}  // namespace kq
