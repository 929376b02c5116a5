#pragma once

#include "features/plugins/manifest.h"

namespace kq {

// What the user has agreed to is kept where no plugin can write. All may block.

// What the manifest asks for beyond that. A plugin without a note has been there before there were any: it
// asks for nothing new, and gets one.
std::vector<std::string> new_plugin_permissions(const fs::path& data_dir, const PluginManifest& manifest);
Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest);

}  // namespace kq
