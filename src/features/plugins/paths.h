#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// Plugins write paths as on Windows: "\" is a "/", and the case of letters does not count. Nothing here asks
// the disk but real_path_within.

// The path as plugins get to see it, in the form that their module "path" gives everything.
std::string path_for_plugin(const fs::path& path);

// Where the text leads from the folder, without "." and ".."; an absolute one leaves it.
fs::path plugin_path(const fs::path& folder, std::string_view text);

// The path as written, with the base in its own spelling; none when it lies outside.
std::optional<fs::path> path_within(const fs::path& base, const fs::path& path);

// The path as a real place in the base, with links followed; none when it lies outside, also by a link. The
// base itself is within, and may be a link.
std::optional<fs::path> real_path_within(const fs::path& base, const fs::path& path);

}  // namespace kq
