#pragma once

#include <optional>

#include "features/content/pack_files.h"
#include "features/plugins/manifest.h"

namespace kq {

// All of them may block. `plugins` is the folder that has one for each plugin.

// A plugin that lies ready beside the others. Gone with the object, unless it has been put into its place.
class StagedPlugin {
  public:
    // From a folder or a ZIP archive; the plugin may lie in a folder within it.
    static Result<std::unique_ptr<StagedPlugin>> from(const fs::path& plugins, const fs::path& source);
    ~StagedPlugin();
    StagedPlugin(const StagedPlugin&) = delete;

    // Takes the place of `old`, which no longer runs, and over what that has stored. When this fails or the
    // program is killed, the old one is there as before, and whole.
    Result<> replace(const std::optional<InstalledPlugin>& old, bool enabled) const;

    PluginManifest manifest;

  private:
    explicit StagedPlugin(const fs::path& plugins);
    const fs::path plugins, staging;
    fs::path folder;  // in `staging`, with the manifest
};

// The one that the new one replaces: with exactly its id, else one whose id differs in letter case alone. An
// error when another one lies in its place.
Result<std::optional<InstalledPlugin>> replaced_plugin(const std::vector<InstalledPlugin>& installed,
                                                       std::string_view id);

Result<> remove_plugin_folder(const fs::path& folder);  // harmless when it has gone already
void finish_plugin_changes(
    const fs::path& plugins);  // at the start: what was under way when the program was killed

}  // namespace kq
