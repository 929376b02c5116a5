#include "features/plugins/agreements.h"

#include "base/text.h"

namespace kq {
namespace {

constexpr const char* file = "plugin-permissions.json";

}  // namespace

std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const InstalledPlugin& plugin) {
    auto& manifest = plugin.manifest;
    auto notes = read_json_file(data_dir, file);
    const bool is_known = member(notes, manifest.id) != nullptr;
    if (!is_known && plugin.enabled) {
        (void)agree_to_plugin(data_dir, manifest);
        return {};
    }
    auto agreed = texts_at(notes, manifest.id);
    std::vector<std::string> wanted;
    for (auto& permission : manifest.permissions)
        if (std::string plain(trim(permission)); std::ranges::find(agreed, plain) == agreed.end())
            wanted.push_back(std::move(plain));
    if (is_known && wanted.empty()) return {};
    return wanted;
}

Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest) {
    auto permissions = Json::array();
    for (auto& permission : manifest.permissions) permissions.push_back(trim(permission));
    TRY(update_json_file(
        data_dir, file,
        [&](Json& notes) {
            if (notes.is_null()) notes = Json::object();
            notes[manifest.id] = permissions;
        },
        [](const Json& notes) { return notes.is_object(); }));
    return {};
}

}  // namespace kq
