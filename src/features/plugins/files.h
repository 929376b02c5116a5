#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"

namespace kq {

// Only the one form that base64() gives.
std::optional<std::string> from_strict_base64(std::string_view text);

// What a plugin may do with files: write in its own folder, read there and in what the user has picked for
// it.
struct PluginFiles {
    fs::path folder;
    std::vector<fs::path> picked;
};

// Where it really is, if the plugin may read there: a link that leads out of its folder or of what was picked
// is outside. May block.
std::optional<fs::path> readable_place(const PluginFiles& files, const fs::path& path);

// Carries out "fs.readFile" and the like. Bytes travel as Base64. Blocks.
//
// Errors that have a code for plugins, like "ENOENT", have it as their `kind`.
Result<Json> call_plugin_files(const PluginFiles& files, std::string_view op, const Json& arguments);
// Where the file really is that a call wants to read, with the same errors.
Result<fs::path> file_to_read(const PluginFiles& files, const Json& arguments, std::string_view key);

Result<Json> plugin_digest(const Json& arguments);  // of `data` by `alg`

// Values by name in the plugin's "storage.json". Both block.
Json read_plugin_storage(const fs::path& folder, const Json& arguments);
Result<Json> write_plugin_storage(const fs::path& folder, const Json& arguments);

// What a plugin's pages store in the browser, which lets them have the whole disk. All block.
using BrowserFolders = std::array<fs::path, 2>;  // first what is missed least
std::uintmax_t stored_in_browser(const BrowserFolders& folders);
// Whether what has come since leaves too little to others.
bool fills_disk(const BrowserFolders& folders, std::uintmax_t stored_before);
void make_room(const BrowserFolders& folders);

}  // namespace kq
