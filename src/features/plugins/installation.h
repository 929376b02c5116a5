#pragma once

#include <optional>

#include "features/content/pack_files.h"
#include "features/plugins/manifest.h"

namespace kq {

// Installs and removes plugins. All functions may block. `plugins` is the folder that has a subfolder for
// each plugin.

// A plugin that has been copied or unpacked into a temporary folder beside the installed ones. The destructor
// deletes it, unless `replace` has installed it.
class StagedPlugin {
  public:
    // `source` is a folder or a ZIP archive. The plugin may also lie in a subfolder of it.
    static Result<std::unique_ptr<StagedPlugin>> from(const fs::path& plugins, const fs::path& source);
    ~StagedPlugin();
    StagedPlugin(const StagedPlugin&) = delete;

    // Installs the plugin in place of `old`, which must not run any more, and takes over what `old` has
    // stored. If this fails or the program is killed, `old` is still there, and complete.
    Result<> replace(const std::optional<InstalledPlugin>& old, bool enabled) const;

    PluginManifest manifest;

  private:
    explicit StagedPlugin(const fs::path& plugins);
    const fs::path plugins, staging;
    fs::path folder;  // the folder with the manifest: `staging` or a subfolder
};

// Returns the installed plugin that a new plugin with this id replaces: the one with exactly this id, else
// one whose id differs only in upper and lower case. Fails if another plugin uses the folder that the new one
// needs.
Result<std::optional<InstalledPlugin>> replaced_plugin(const std::vector<InstalledPlugin>& installed,
                                                       std::string_view id);

Result<> remove_plugin_folder(const fs::path& folder);  // no error if the folder is gone already
void finish_plugin_changes(
    const fs::path& plugins);  // call it when the program starts: cleans up after an interrupted installation

}  // namespace kq
