#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"

namespace kq {

// What a plugin says of itself in its "manifest.json".
struct PluginManifest {
    std::string id;
    std::string name;     // as users see it
    std::string version;  // as users see it
    std::string written_name, written_version;
    std::optional<std::string> description;
    std::vector<std::string> permissions;  // as written in the manifest
    std::string entry;                     // its main script
    struct Ui {
        std::optional<bool> openable;
        std::optional<std::string> main_window_url;
        bool operator==(const Ui&) const = default;
    };
    std::optional<Ui> ui;
    bool operator==(const PluginManifest&) const = default;
};

// A plugin is a folder in "plugins", which has the plugin's id as its name.
struct InstalledPlugin {
    PluginManifest manifest;
    fs::path folder;
    bool enabled = false;
    Words problem;  // why its manifest cannot be read; `manifest` then has only the folder's name
};

// A valid id is also a valid file name on every system.
bool is_valid_plugin_id(std::string_view id);
// The error for an id that is not valid. If the manifest has no id, `id` is null.
Error invalid_plugin_id(const Json& id);

// The functions below may block.
Result<PluginManifest> read_plugin_manifest(const fs::path& folder);
// Fails if the plugin's main script does not exist.
Result<> check_plugin_entry(const fs::path& folder, const PluginManifest& manifest);
bool read_plugin_switch(const fs::path& folder);  // whether the plugin is switched on
Result<> write_plugin_switch(const fs::path& folder, bool enabled);
// Writes a "package.json" that declares the plugin's scripts as modules, unless the author has provided one.
void declare_plugin_modules(const fs::path& folder, std::string_view id);
std::vector<InstalledPlugin> list_installed_plugins(const fs::path& plugins);  // sorted by name

// The plugin's entry in the list that pages get. `has_open_ui`: it runs, and its script has a function
// `openUi`.
Json plugin_entry_to_json(const InstalledPlugin& plugin, bool running, bool has_open_ui);

}  // namespace kq
