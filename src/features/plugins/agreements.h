#pragma once

#include <optional>

#include "features/plugins/manifest.h"

namespace kq {

// Which permissions the user has granted to each plugin. They are stored outside the plugins' folders, where
// no plugin can write. All functions may block.

// Earlier versions of the program did not ask the user about permissions. When the user updates from such a
// version, this grants all permissions that the plugins ask for, but only to plugins that are switched on.
// Every later plugin has to wait for the user's consent, even if it has switched itself on.
void agree_to_earlier_plugins(const fs::path& data_dir, const std::vector<InstalledPlugin>& installed);

// The permissions that the user still has to agree to. If the user has never switched the plugin on, these
// are all known permissions in its manifest, otherwise only the new ones. nullopt = the plugin may start.
std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const PluginManifest& manifest);
Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest);

// Whether the plugin may hear keys of the number pad that are pressed without Ctrl or the like. The plugin
// would hear these keys in other programs, too, so the user is asked. nullopt = not asked yet. After a
// refusal the user is asked again the next time that they switch the plugin on.
std::optional<bool> may_hear_number_pad(const fs::path& data_dir, const std::string& id);
Result<> decide_on_number_pad(const fs::path& data_dir, const std::string& id, bool may_read);

Result<> pass_agreement_on(const fs::path& data_dir, const std::string& id, const std::string& new_id);

// `plugin_origin` returns the id of the catalog offer from which the plugin was installed, or "" if the
// plugin does not come from the catalog. `archive` has HTTP headers of the download, which later show whether
// there is a newer archive.
std::string plugin_origin(const fs::path& data_dir, const std::string& id);
Json installed_archive(const fs::path& data_dir, const std::string& catalog_id);
Result<> note_plugin_origin(const fs::path& data_dir, const std::string& id, const std::string& catalog_id,
                            const Json& archive = nullptr);

// whether anything is stored about this plugin
bool is_known_plugin(const fs::path& data_dir, const std::string& id);
// Deletes the user's consent to a plugin, and where the plugin came from.
Result<> forget_plugin(const fs::path& data_dir, const std::string& id);

}  // namespace kq
