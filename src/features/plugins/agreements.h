#pragma once

#include <optional>

#include "features/plugins/manifest.h"

namespace kq {

// What the user has agreed to is kept where no plugin can write. All may block.

// Plugins that are switched on before there are any notes may go on. Whatever comes later waits for the user,
// even if it has switched itself on.
void agree_to_earlier_plugins(const fs::path& data_dir, const std::vector<InstalledPlugin>& installed);

// What the user has not agreed to yet: all that a plugin asks for which he has never switched on, else what
// is new in its manifest. None when it may start.
std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const PluginManifest& manifest);
Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest);

// The keys of the number pad without Ctrl or the like, which the plugin hears in other programs as well. None
// = the user has not been asked. Whoever has refused is asked anew once he has switched the plugin on again.
std::optional<bool> may_read_digits(const fs::path& data_dir, const std::string& id);
Result<> decide_on_digits(const fs::path& data_dir, const std::string& id, bool may_read);

Result<> pass_agreement_on(const fs::path& data_dir, const std::string& id, const std::string& new_id);

// From which offer of the catalog a plugin has come; "" = from none. `archive` is what its server has said
// about the archive, to tell it from the next one.
std::string plugin_origin(const fs::path& data_dir, const std::string& id);
Json installed_archive(const fs::path& data_dir, const std::string& catalog_id);
Result<> note_plugin_origin(const fs::path& data_dir, const std::string& id, const std::string& catalog_id,
                            const Json& archive = nullptr);

bool is_known_plugin(const fs::path& data_dir, const std::string& id);    // there is something to forget
Result<> forget_plugin(const fs::path& data_dir, const std::string& id);  // all of this

}  // namespace kq
