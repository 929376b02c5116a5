#pragma once

#include <optional>

#include "features/plugins/manifest.h"

namespace kq {

// Which permissions the user has granted to each plugin. They are stored outside the plugins' folders, where
// no plugin can write. All functions may block.

// For the first start of a version that stores the user's consent: plugins that were switched on before keep
// running with all that they ask for. Any later plugin has to wait for the user's consent, even if it has
// switched itself on.
void agree_to_earlier_plugins(const fs::path& data_dir, const std::vector<InstalledPlugin>& installed);

// The permissions that the user still has to agree to. If they have never switched the plugin on, these are
// all known permissions in its manifest, else only the new ones. nullopt = the plugin may start.
std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const PluginManifest& manifest);
Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest);

// Whether the plugin may hear keys of the number pad that are pressed without Ctrl or the like. It hears them
// in other programs as well, so the user is asked. nullopt = not asked yet. After a refusal the user is asked
// again once they have switched the plugin on anew.
std::optional<bool> may_read_digits(const fs::path& data_dir, const std::string& id);
Result<> decide_on_digits(const fs::path& data_dir, const std::string& id, bool may_read);

Result<> pass_agreement_on(const fs::path& data_dir, const std::string& id, const std::string& new_id);

// The catalog offer that the plugin was installed from; "" = none. `archive` is what the download server said
// about the archive, to recognise a newer one.
std::string plugin_origin(const fs::path& data_dir, const std::string& id);
Json installed_archive(const fs::path& data_dir, const std::string& catalog_id);
Result<> note_plugin_origin(const fs::path& data_dir, const std::string& id, const std::string& catalog_id,
                            const Json& archive = nullptr);

bool is_known_plugin(const fs::path& data_dir, const std::string& id);  // whether anything is stored about it
// Deletes the user's consent to a plugin, and where the plugin came from.
Result<> forget_plugin(const fs::path& data_dir, const std::string& id);

}  // namespace kq
