#pragma once

#include <optional>

#include "features/plugins/manifest.h"

namespace kq {

// What the user has agreed to is kept where no plugin can write. All may block.

// What the user has not agreed to yet: all that a plugin asks for which he has never switched on, else what
// is new in its manifest. None when it may start. One that is switched on without a note has been there
// before there were any: it may, and gets one.
std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const InstalledPlugin& plugin);
Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest);

}  // namespace kq
