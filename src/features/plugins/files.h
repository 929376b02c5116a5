#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"

namespace kq {

// Decodes Base64, but only if it is written exactly as `base64()` writes it.
std::optional<std::string> from_strict_base64(std::string_view text);

// A plugin may write in its own folder. It may read there, and in files and folders that the user has picked
// for it.
struct PluginFiles {
    fs::path folder;
    std::vector<fs::path> picked;
};

// The path to open if the plugin may read it, else nullopt. A symlink in the plugin's folder must not lead
// out of it. Symlinks in picked folders are followed: they are the user's own. May block.
std::optional<fs::path> readable_place(const PluginFiles& files, const fs::path& path);

// Carries out calls like "fs.readFile". Bytes are sent as Base64. Blocks.
//
// An error that plugins know by a code, like "ENOENT", has that code as its `kind`.
Result<Json> call_plugin_files(const PluginFiles& files, std::string_view op, const Json& arguments);
// The path to open for a call that reads a file. `key` is the name of the argument that has the path. Fails
// like `call_plugin_files`.
Result<fs::path> file_to_read(const PluginFiles& files, const Json& arguments, std::string_view key);

Result<Json> plugin_digest(const Json& arguments);  // the hash of `data` by the algorithm `alg`

// The plugin's key-value storage in its "storage.json". Both functions block.
Json read_plugin_storage(const fs::path& folder, const Json& arguments);
Result<Json> write_plugin_storage(const fs::path& folder, const Json& arguments);

// The folders for the browser data of a plugin's pages, like local storage. The browser sets no limit, so
// pages could fill the whole disk. All functions block.
using BrowserFolders = std::array<fs::path, 2>;  // two folders, the one with the less important data first
std::uintmax_t stored_in_browser(const BrowserFolders& folders);
// Whether the disk is almost full and the plugin has stored a lot since `stored_before` was measured.
bool fills_disk(const BrowserFolders& folders, std::uintmax_t stored_before);
void delete_browser_data(const BrowserFolders& folders);

}  // namespace kq
