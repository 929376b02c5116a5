#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// Functions for the paths in plugins' calls. Plugins write paths as on Windows: "\" means "/", and upper and
// lower case are the same. Of these functions, only `real_path_within` reads the disk.

// The path as plugins get to see it: with "\", like the results of their module "path".
std::string path_for_plugin(const fs::path& path);

// Resolves `text` relative to the folder, with "." and "..". If `text` is an absolute path, the folder is
// ignored.
fs::path plugin_path(const fs::path& folder, std::string_view text);

// Returns the path if it lies in `base`, else nullopt. Upper and lower case may differ. The result always
// begins with `base` as the caller has written it.
std::optional<fs::path> path_within(const fs::path& base, const fs::path& path);

// The path with its symlinks resolved; nullopt if the result lies outside of `base`. `base` itself counts as
// inside, and may be a symlink.
std::optional<fs::path> real_path_within(const fs::path& base, const fs::path& path);

}  // namespace kq
