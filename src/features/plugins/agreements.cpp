#include "features/plugins/agreements.h"

#include "base/text.h"
#include "features/plugins/permissions.h"

namespace kq {
namespace {

constexpr const char *file = "plugin-permissions.json", *origins = "plugin-origins.json";
// The two possible answers to the question whether a plugin may hear keys of the number pad: yes and no. The
// user's answer is stored in the list of permissions that they have granted to the plugin. But it is no real
// permission: a manifest cannot ask for it.
constexpr const char *digits = "digits", *no_digits = "no digits";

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

// The permissions in a manifest that this version of the program knows. Unknown permissions allow nothing, so
// the user is not asked about them. A later version that knows them asks the user then.
std::vector<std::string> wishes_of(const PluginManifest& manifest) {
    std::vector<std::string> wishes;
    for (auto& permission : manifest.permissions)
        if (auto plain = trim(permission); is_known_plugin_permission(plain)) wishes.emplace_back(plain);
    return wishes;
}

}  // namespace

void agree_to_earlier_plugins(const fs::path& data_dir, const std::vector<InstalledPlugin>& installed) {
    std::error_code error;
    if (fs::exists(data_dir / file, error) || error) return;
    // The user may agree to a plugin's permissions while this function runs. `emplace` keeps such an answer,
    // and only adds answers that are missing.
    (void)change_notes(data_dir, file, [&](Json& notes) {
        for (auto& plugin : installed)
            if (plugin.enabled) notes.emplace(plugin.manifest.id, wishes_of(plugin.manifest));
    });
}

std::optional<std::vector<std::string>> new_plugin_permissions(const fs::path& data_dir,
                                                               const PluginManifest& manifest) {
    auto notes = read_json_file(data_dir, file);
    const bool is_known = member(notes, manifest.id) != nullptr;
    auto agreed = texts_at(notes, manifest.id);
    auto wanted = wishes_of(manifest);
    std::erase_if(wanted, [&](auto& wish) { return std::ranges::find(agreed, wish) != agreed.end(); });
    if (is_known && wanted.empty()) return {};
    return wanted;
}

Result<> agree_to_plugin(const fs::path& data_dir, const PluginManifest& manifest) {
    return change_notes(data_dir, file, [&](Json& notes) {
        auto agreed = wishes_of(manifest);
        if (std::ranges::count(texts_at(notes, manifest.id), digits)) agreed.push_back(digits);
        notes[manifest.id] = agreed;
    });
}

std::optional<bool> may_hear_number_pad(const fs::path& data_dir, const std::string& id) {
    auto decided = texts_at(read_json_file(data_dir, file), id);
    if (std::ranges::count(decided, digits)) return true;
    if (std::ranges::count(decided, no_digits)) return false;
    return {};
}

Result<> decide_on_number_pad(const fs::path& data_dir, const std::string& id, bool may_read) {
    return change_notes(data_dir, file, [&](Json& notes) {
        auto decided = texts_at(notes, id);
        std::erase_if(decided, [](auto& each) { return each == digits || each == no_digits; });
        decided.push_back(may_read ? digits : no_digits);
        notes[id] = decided;
    });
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

bool is_known_plugin(const fs::path& data_dir, const std::string& id) {
    return member(read_json_file(data_dir, file), id) || member(read_json_file(data_dir, origins), id);
}

Result<> forget_plugin(const fs::path& data_dir, const std::string& id) {
    TRY(change_notes(data_dir, file, [&](Json& notes) { notes.erase(id); }));
    return note_plugin_origin(data_dir, id, "");
}

}  // namespace kq
