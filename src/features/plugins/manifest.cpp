/*
 * Reads what a plugin's folder says about the plugin and turns it into the records and the JSON
 * that the rest of the program works with. `list_installed_plugins` goes through the folders and
 * gives each candidate to `read_plugin_manifest`, which checks the id and passes the parsed object
 * to `read_fields`; there the `take` overloads check each value's type while they copy it. The
 * on/off switch lies in its own file, "state.json", so a change of it leaves the manifest alone.
 * Nothing is cached between calls: the files are the only state, and each call reads them again.
 */
#include "features/plugins/manifest.h"

#include <QRegularExpression>
#include <algorithm>

#include "base/clean_text.h"
#include "base/log.h"
#include "base/text.h"
#include "features/content/pack_files.h"
#include "features/plugins/paths.h"

namespace kq {
namespace {

constexpr std::size_t longest_description = 1000, longest_permission = 100, most_permissions = 100;

// For `"name": 5` the text is: invalid type: number at "name".
Result<> wrong_type(std::string_view key, const Json& value) {
    return fail("invalid type: " + std::string(value.type_name()) + " at \"" + std::string(key) + "\"");
}

// The field's C++ type selects the overload of `take`, so the declaration in `PluginManifest`
// decides which JSON type a key must have.
Result<> take(std::string& field, std::string_view key, const Json& value) {
    if (!value.is_string()) return wrong_type(key, value);
    field = value.get<std::string>();
    return {};
}
Result<> take(bool& field, std::string_view key, const Json& value) {
    if (!value.is_boolean()) return wrong_type(key, value);
    field = value.get<bool>();
    return {};
}
// The first item that is no string ends the reading, and the error names the key of the whole
// list. The items before it stay in `field`, so the caller must drop the manifest after an error,
// as `read_fields` does.
Result<> take(std::vector<std::string>& field, std::string_view key, const Json& value) {
    if (!value.is_array()) return wrong_type(key, value);
    for (auto& item : value) TRY(take(field.emplace_back(), key, item));
    return {};
}
// Declared early because the two functions below need each other: the template calls this overload
// for an optional `Ui`, and this overload calls the template for the optional fields inside `Ui`.
Result<> take(PluginManifest::Ui& field, std::string_view key, const Json& value);
template <class T>
Result<> take(std::optional<T>& field, std::string_view key, const Json& value) {
    // An explicit null means the same as a missing key: the field stays empty.
    if (value.is_null()) return {};
    return take(field.emplace(), key, value);
}
Result<> take(PluginManifest::Ui& field, std::string_view key, const Json& value) {
    if (!value.is_object()) return wrong_type(key, value);
    // `value` is const, and `[]` on a const object requires that the key exists. So `contains` has
    // to come first.
    if (value.contains("mainWindowUrl"))
        TRY(take(field.main_window_url, "mainWindowUrl", value["mainWindowUrl"]));
    if (value.contains("openable")) TRY(take(field.openable, "openable", value["openable"]));
    return {};
}

// Removes quotation marks from a plugin's name. Questions show the name in quotation marks: with a mark
// inside the name, the rest of the name would look like the program's own words.
std::string name_to_ask_about(const std::string& text) {
    // An apostrophe between two letters is part of a word and stays: the first alternative matches
    // it, then skips it. Any other mark from the second alternative is removed, so `Bob's "Pack"`
    // becomes `Bob's Pack`.
    static const QRegularExpression marks(
        R"((?<=\p{L})['’](?=\p{L})(*SKIP)(*FAIL)|["'\p{Pi}\p{Pf}„‚〝-〟「-』])",
        QRegularExpression::UseUnicodePropertiesOption);
    return QString::fromStdString(shown_text(text)).remove(marks).toStdString();
}

// Expects an object whose id has been checked already, so "id" is not among the required keys
// below. Unknown keys are ignored. Because the types are checked first, a manifest with a wrong
// type and a missing field reports the wrong type.
Result<PluginManifest> read_fields(const Json& value) {
    PluginManifest manifest;
    for (auto& [key, field] : value.items()) {
        if (key == "id") TRY(take(manifest.id, key, field));
        if (key == "name") TRY(take(manifest.written_name, key, field));
        if (key == "version") TRY(take(manifest.written_version, key, field));
        if (key == "description") TRY(take(manifest.description, key, field));
        if (key == "permissions") TRY(take(manifest.permissions, key, field));
        if (key == "entry") TRY(take(manifest.entry, key, field));
        if (key == "ui") TRY(take(manifest.ui, key, field));
    }
    for (const char* key : {"name", "version", "permissions", "entry"})
        if (!value.contains(key)) return fail("missing field \"" + std::string(key) + "\"");
    // Long texts are cut. Otherwise one plugin could fill the whole list, and the user could not reach its
    // switch or the other plugins.
    manifest.name = name_to_ask_about(manifest.written_name);
    manifest.version = name_to_ask_about(manifest.written_version);
    if (manifest.description)
        manifest.description = first_characters(clean_line(*manifest.description), longest_description);
    // `resize` would add empty permissions to a shorter list, hence the minimum: 150 entries
    // become 100, but 3 stay 3.
    manifest.permissions.resize(std::min(manifest.permissions.size(), most_permissions));
    for (auto& permission : manifest.permissions)
        permission = first_characters(permission, longest_permission);
    return manifest;
}

// A plugin that is switched off can never open its pages, even if one is still open. Otherwise an
// open page is enough, or a "ui" object that doesn't rule it out: `{}` gives true, and
// `{"openable": false}` gives true only together with an address that isn't blank.
bool can_open_ui(const InstalledPlugin& plugin, bool has_open_ui) {
    if (!plugin.enabled) return false;
    auto& ui = plugin.manifest.ui;
    return has_open_ui ||
           (ui && (ui->openable.value_or(true) || !trim(ui->main_window_url.value_or("")).empty()));
}

}  // namespace

// The id becomes the name of the plugin's folder, so it must be a single plain path component. The
// first character must be a letter or digit, which excludes "..", and also hidden names, which
// `list_installed_plugins` skips.
bool is_valid_plugin_id(std::string_view id) {
    auto is_plain = [](char letter) {
        return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
               (letter >= '0' && letter <= '9');
    };
    if (id.empty() || id.size() > 64 || !is_plain(id.front()) || id.back() == '.') return false;
    if (!std::ranges::all_of(id, [&](char letter) {
            return is_plain(letter) || letter == '-' || letter == '.' || letter == '_';
        }))
        return false;
    // Windows reserves these names for devices, with any file extension.
    auto stem = ascii_lower(id.substr(0, id.find('.')));
    if (stem == "con" || stem == "prn" || stem == "aux" || stem == "nul") return false;
    // Only three letters plus one digit make a port: "com1.tools" has the stem "com1" and is
    // refused, while "com10" and "comx" are allowed. `port` also guarantees that `stem[3]` exists.
    bool port = stem.size() == 4 && (stem.starts_with("com") || stem.starts_with("lpt"));
    return !port || stem[3] < '0' || stem[3] > '9';
}

// Takes JSON instead of a string, because the refused id may be of another type or missing, which
// arrives here as null.
Error invalid_plugin_id(const Json& id) {
    return make_error("failure.pluginId", {{"id", shown_text(json_text(id))}});
}

Result<PluginManifest> read_plugin_manifest(const fs::path& folder) {
    auto text = read_file(folder / "manifest.json", 1 << 20);
    if (!text) return fail("failure.pluginManifest", {{"reason", text.error()}});
    // `json` only points into `text`, which must therefore live until the parsing is done. Byte
    // order marks at the start are skipped, however many there are.
    std::string_view json = *text;
    while (json.starts_with("\xef\xbb\xbf")) json.remove_prefix(3);
    auto value = parse_json(json);
    if (!value) return fail("failure.pluginManifest", {{"reason", value.error()}});
    // A document that is no object gets a null id and so fails the next check. After that check,
    // `read_fields` can rely on an object.
    Json id = value->is_object() ? value->value("id", Json()) : Json();
    if (!id.is_string() || !is_valid_plugin_id(id.get<std::string>()))
        return std::unexpected(invalid_plugin_id(id));
    auto manifest = read_fields(*value);
    if (!manifest) return fail("failure.pluginManifest", {{"reason", manifest.error()}});
    return manifest;
}

// `StagedPlugin::replace` uses this for the old and the new version. A file whose type cannot be
// determined counts as missing.
Result<> check_plugin_entry(const fs::path& folder, const PluginManifest& manifest) {
    auto entry = real_path_within(folder, plugin_path(folder, manifest.entry));
    std::error_code error;
    if (!entry || !fs::is_regular_file(*entry, error))
        return fail("failure.pluginEntry", {{"file", shown_text(manifest.entry)}});
    return {};
}

bool read_plugin_switch(const fs::path& folder) {
    // This program never writes a byte order mark. So if "state.json" begins with one, the file is not from
    // this program, and the plugin counts as switched off.
    auto text = read_file(folder / "state.json");
    if (!text || text->starts_with("\xef\xbb\xbf")) return false;
    const Json state = parse_json(*text).value_or(Json());
    auto enabled = member(state, "enabled");
    if (!enabled) return false;
    // Other types than booleans are accepted, too: 0 and "" mean off, but 1 and even the text
    // "false" mean on.
    if (enabled->is_boolean()) return enabled->get<bool>();
    if (enabled->is_number()) return *enabled != 0;
    return !enabled->is_string() || !enabled->get<std::string>().empty();
}

// During an installation this writes into the staged folder, before any installed folder is moved.
// So an error here leaves the old plugin in place.
Result<> write_plugin_switch(const fs::path& folder, bool enabled) {
    // A plugin without "state.json" is switched off. So if the file cannot be written, delete it to switch
    // the plugin off.
    auto write = enabled ? write_file : write_or_remove;
    auto written = write(folder / "state.json", json_text({{"enabled", enabled}}, true));
    if (!written) return fail("failure.pluginSwitch", {{"reason", written.error()}});
    return {};
}

// With the type "module", Node.js treats the plugin's .js files as ES modules. A package.json that
// the plugin brings along is kept, and `symlink_status` makes even a broken symlink count as one.
void declare_plugin_modules(const fs::path& folder, std::string_view id) {
    std::error_code error;
    if (fs::exists(fs::symlink_status(folder / "package.json", error))) return;
    const Json package{{"name", "@talvori/plugin-" + std::string(id)}, {"private", true}, {"type", "module"}};
    (void)write_file(folder / "package.json", json_text(package, true));
}

// Lists each id at most once, compared exactly, so "Foo" and "foo" are two plugins. If `plugins`
// cannot be opened, the list is empty.
std::vector<InstalledPlugin> list_installed_plugins(const fs::path& plugins) {
    std::vector<InstalledPlugin> list, unreadable;
    auto with_id = [&](const std::string& id) {
        return std::ranges::find(list, id, [](auto& other) { return other.manifest.id; });
    };
    std::error_code error;
    for (fs::directory_iterator entry(plugins, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unknown;
        const auto name = entry->path().filename().string();
        // Names with a leading dot include the ".install-" folders of plugins that are just being
        // installed or deleted.
        if (name.starts_with('.') || !entry->is_directory(unknown) ||
            !fs::is_regular_file(entry->path() / "manifest.json", unknown))
            continue;
        auto manifest = read_plugin_manifest(entry->path());
        if (!manifest) {
            log_warning("[plugins] invalid manifest in " + name + ": " + manifest.error().text);
            // Without a valid manifest, the folder's name has to serve as id and name, so that the
            // plugin still appears, together with its problem.
            unreadable.push_back({.manifest = {.id = valid_text(name), .name = valid_text(name)},
                                  .folder = entry->path(),
                                  .problem = manifest.error()});
        } else if (auto copy = with_id(manifest->id); copy == list.end()) {
            list.push_back({std::move(*manifest), entry->path(), read_plugin_switch(entry->path())});
        } else {
            log_warning("[plugins] " + name + " and " + copy->folder.filename().string() +
                        " have the same id: only one of them is listed");
            // The order in which a directory is read is not fixed. If the folders "a" and "b" both
            // have the id "a", folder "a" wins, whichever comes first. If neither has the id as
            // its name, the first one read stays.
            if (name == manifest->id)
                *copy = {std::move(*manifest), entry->path(), read_plugin_switch(entry->path())};
        }
    }
    // This waits until all folders have been read, because a readable plugin with the same id
    // takes precedence and may come late.
    for (auto& plugin : unreadable)
        if (with_id(plugin.manifest.id) == list.end()) list.push_back(std::move(plugin));
    // The exact name decides between names that differ only in case, so "Alpha" and "alpha" keep a
    // fixed order.
    std::ranges::sort(list, {}, [](const InstalledPlugin& plugin) {
        return std::pair(lower(plugin.manifest.name), plugin.manifest.name);
    });
    return list;
}

// `running` and `has_open_ui` come from the caller, as the folder's files cannot tell them. The
// path goes through `valid_text` because a Linux file name may contain bytes that are not valid
// UTF-8, which JSON text requires.
Json plugin_entry_to_json(const InstalledPlugin& plugin, bool running, bool has_open_ui) {
    auto& manifest = plugin.manifest;
    Json entry{{"id", manifest.id},
               {"name", manifest.name},
               {"version", manifest.version},
               {"permissions", manifest.permissions},
               {"entry", manifest.entry},
               {"enabled", plugin.enabled},
               {"path", valid_text(plugin.folder.string())},
               {"running", running},
               {"canOpenUi", can_open_ui(plugin, has_open_ui)}};
    // Optional fields are left out instead of being written as null. An empty "ui" object is still
    // written as `{}`, so it stays distinct from a manifest without "ui".
    if (manifest.description) entry["description"] = *manifest.description;
    if (manifest.ui) {
        Json& ui = entry["ui"] = Json::object();
        if (manifest.ui->openable) ui["openable"] = *manifest.ui->openable;
        if (manifest.ui->main_window_url) ui["mainWindowUrl"] = *manifest.ui->main_window_url;
    }
    return entry;
}

}  // namespace kq
