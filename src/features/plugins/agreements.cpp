#include "features/plugins/agreements.h"

#include "base/text.h"

namespace kq {
namespace {

constexpr const char *file = "plugin-permissions.json", *origins = "plugin-origins.json";

Result<> change_notes(const fs::path& data_dir, const char* name, const std::function<void(Json&)>& change) {
    TRY(update_json_file(
        data_dir, name,
        [&](Json& notes) {
            if (notes.is_null()) notes = Json::object();
            change(notes);
        },
        [](const Json& notes) { return notes.is_object(); }));
    return {};
}

Json note_of(const PluginManifest& manifest) {
    auto permissions = Json::array();
    for (auto& permission : manifest.permissions) permissions.push_back(trim(permission));
    return permissions;
}

}  // namespace

void agree_to_earlier_plugins(const fs::path& data_dir, const std::vector<InstalledPlugin>& installed) {
    std::error_code error;
    if (fs::exists(data_dir / file, error) || error) return;
    auto notes = Json::object();
    for (auto& plugin : installed)
        if (plugin.enabled) notes[plugin.manifest.id] = note_of(plugin.manifest);
    (void)write_json_file(data_dir, file, notes);
}

std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const PluginManifest& manifest) {
    auto notes = read_json_file(data_dir, file);
    const bool is_known = member(notes, manifest.id) != nullptr;
    auto agreed = texts_at(notes, manifest.id);
    std::vector<std::string> wanted;
    for (auto& permission : manifest.permissions)
        if (std::string plain(trim(permission)); std::ranges::find(agreed, plain) == agreed.end())
            wanted.push_back(std::move(plain));
    if (is_known && wanted.empty()) return {};
    return wanted;
}

Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest) {
    return change_notes(data_dir, file, [&](Json& notes) { notes[manifest.id] = note_of(manifest); });
}

Result<> pass_agreement_on(const fs::path& data_dir, const std::string& id, const std::string& new_id) {
    return change_notes(data_dir, file, [&](Json& notes) {
        if (auto agreed = member(notes, id)) notes[new_id] = Json(*agreed);
    });
}

std::string plugin_origin(const fs::path& data_dir, const std::string& id) {
    auto notes = read_json_file(data_dir, origins);
    auto origin = member(notes, id);
    return origin ? text_at(*origin, "catalogId") : "";
}

Json installed_archive(const fs::path& data_dir, const std::string& catalog_id) {
    for (auto& origin : read_json_file(data_dir, origins))
        if (text_at(origin, "catalogId") == catalog_id) return origin["archive"];
    return nullptr;
}

Result<> note_plugin_origin(const fs::path& data_dir, const std::string& id, const std::string& catalog_id,
                            const Json& archive) {
    return change_notes(data_dir, origins, [&](Json& notes) {
        if (catalog_id.empty())
            notes.erase(id);
        else
            notes[id] = {{"catalogId", catalog_id}, {"archive", archive}};
    });
}

Result<> forget_plugin(const fs::path& data_dir, const std::string& id) {
    TRY(change_notes(data_dir, file, [&](Json& notes) { notes.erase(id); }));
    return note_plugin_origin(data_dir, id, "");
}

}  // namespace kq
