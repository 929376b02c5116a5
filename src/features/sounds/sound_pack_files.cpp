/*
 * Reads the description of a sound pack from its folder and writes it back as JSON. A pack is
 * taken from `settings.ini`, from `pack.json` with `mapping.json`, or from the bare names of its
 * sound files, depending on what the folder holds and where it comes from; the reported format
 * tells which. load_sound_pack then adds sounds that the description does not list and stores the
 * result for the next load. JSON is written only if it differs from what is there.
 */
#include "features/sounds/sound_pack_files.h"

#include "base/log.h"
#include "base/text.h"
#include "features/content/pack_files.h"

namespace kq {
namespace {

// Finds a file in the folder, ignoring upper and lower case: "Settings.INI" is found, too. Empty if there is
// none.
fs::path file_named(const fs::path& folder, std::string_view name) {
    auto found = find_pack_file(folder, name);
    return found ? folder / *found : fs::path();
}

// Refuses long files: parsed JSON takes twenty times the file's size in memory.
Json read_json(const fs::path& file) {
    auto text = file.empty() ? fail("") : read_file(file, 4 << 20);
    // Null stands for a missing, an unreadable and a malformed file alike; read_pack tells the
    // first from the others by the empty path.
    return text ? parse_json(*text).value_or(Json()) : Json();
}

std::optional<std::string> not_blank(std::optional<std::string> text) {
    if (text) text = std::string(trim(*text));
    return text && !text->empty() ? text : std::nullopt;
}

std::optional<std::string> find_image(const fs::path& folder, const Json& pack) {
    auto named = trimmed_text_at(pack, "imageFile");
    // Only the last part of the path counts: "art\cover.png" becomes "cover.png". Without a slash
    // find_last_of gives npos, and npos + 1 is 0, so the whole name stays.
    auto name = safe_relative_path(named.substr(named.find_last_of("/\\") + 1));
    std::error_code error;
    if (name && fs::is_regular_file(folder / *name, error)) return name->string();
    std::optional<std::string> first;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        auto image = entry->path().filename();
        static constexpr std::string_view endings[] = {".png", ".jpg", ".gif", ".jpeg", ".webp"};
        // Of several images the smallest name wins, so the choice does not depend on the order of
        // the listing.
        if (lower(image.string()).starts_with("pack-image") &&
            std::ranges::find(endings, lower_extension(image)) != std::end(endings) &&
            (!first || image.string() < *first))
            first = image.string();
    }
    return first;
}

Json mapping_json(const SoundFiles& files) {
    // Starts as an array so that a pack without sounds is stored as [] and not as null, which
    // read_pack would take for damage.
    Json mapping = Json::array();
    for (const auto& [event, file] : files) mapping.push_back({{"key", event}, {"file", file}});
    return mapping;
}

SoundFiles read_mapping(const Json& mapping) {
    SoundFiles files;
    for (const Json& entry : mapping) {
        auto key = text_at(entry, "key"), file = text_at(entry, "file");
        if (!key.empty() && key.size() < 256 && !file.empty()) files[key] = file;
        if (files.size() == most_sounds) break;
    }
    return files;
}

Result<> write_if_changed(const fs::path& folder, const char* name, const Json& content) {
    return read_json_file(folder, name) == content ? Result<>() : write_json_file(folder, name, content);
}

bool has_pack_marker(const fs::path& folder) {
    return !file_named(folder, "settings.ini").empty() || !file_named(folder, "pack.json").empty();
}

}  // namespace

fs::path find_pack_root(const fs::path& folder) {
    // The order of choice is: the folder itself with a marker, an inner folder with a marker, the
    // folder itself with sounds, an inner folder with sounds, and at last the folder as it is.
    // Inner folders are sorted, so that the same one is picked each time.
    if (has_pack_marker(folder)) return folder;
    std::vector<fs::path> inner;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (entry->is_directory(error)) inner.push_back(entry->path());
    std::ranges::sort(inner);
    auto root = std::ranges::find_if(inner, has_pack_marker);
    auto has_sounds = [](const fs::path& place) { return !sounds_by_name(place).empty(); };
    if (root == inner.end() && !has_sounds(folder)) root = std::ranges::find_if(inner, has_sounds);
    return root == inner.end() ? folder : *root;
}

std::optional<PackDescription> read_pack(const fs::path& folder, PackOrigin origin) {
    auto pack_file = file_named(folder, "pack.json"), mapping_file = file_named(folder, "mapping.json");
    const Json stored = read_json(pack_file), mapping = read_json(mapping_file);
    PackDescription found;
    // A file that exists but cannot be used marks the pack as damaged, which keeps load_sound_pack
    // from overwriting it.
    found.is_damaged =
        (!pack_file.empty() && stored.is_null()) || (!mapping_file.empty() && !mapping.is_array());
    SoundPack& pack = found.pack;
    pack.folder = folder;
    pack.name = folder.filename().string();
    pack.catalog_id = not_blank(optional_text_at(stored, "catalogId"));
    pack.image_file = find_image(folder, stored);

    const bool is_described = !stored.is_null() && mapping.is_array();
    const auto settings_file = file_named(folder, "settings.ini");
    // A complete JSON description takes precedence over `settings.ini` only in packs from
    // elsewhere; for any other origin `settings.ini` is read again and wins.
    const bool asks_settings = !settings_file.empty() && !(is_described && origin == PackOrigin::elsewhere);
    auto settings = asks_settings ? read_file(settings_file, 1 << 20) : fail("");
    if (asks_settings && !settings)
        log_warning("[soundpack] failed to read " + settings_file.string() + ": " + settings.error().text);
    if (settings) {
        auto text = valid_text(decode_text(*settings));
        auto read = read_pack_settings(text, folder);
        pack.name = read.name;
        pack.author = read.author;
        pack.version = read.version;
        pack.files = std::move(read.files);
        found.format = "hw3";
    } else if (is_described) {
        if (auto name = text_at(stored, "name"); !name.empty()) pack.name = name;
        pack.author = optional_text_at(stored, "author");
        pack.version = optional_text_at(stored, "version");
        pack.files = read_mapping(mapping);
        found.format = "fnm2";
    } else {
        pack.files = sounds_by_name(folder);
        // Without a description, only its sounds make a folder a pack; the other two formats may
        // come with an empty list.
        if (pack.files.empty()) return {};
        found.format = "folder";
    }
    pack.name = shown_text(pack.name);
    pack.author = pack.author.transform(shown_text);
    pack.version = pack.version.transform(shown_text);
    return found;
}

Result<> write_pack(const SoundPack& pack, std::string_view format) {
    Json content = {{"id", pack.id},
                    {"name", pack.name},
                    {"author", pack.author.value_or("")},
                    {"version", pack.version.value_or("1.0")},
                    {"source", "imported"},
                    {"format", format}};
    if (pack.catalog_id) content["catalogId"] = *pack.catalog_id;
    if (pack.image_file) content["imageFile"] = *pack.image_file;
    // If this fails, `mapping.json` is not touched.
    TRY(write_if_changed(pack.folder, "pack.json", content));
    return write_if_changed(pack.folder, "mapping.json", mapping_json(pack.files));
}

std::optional<SoundPack> load_sound_pack(const fs::path& folder) {
    if (is_unfinished_pack(folder)) return {};
    auto found = read_pack(folder);
    if (!found) return {};
    SoundPack pack = std::move(found->pack);
    pack.id = folder.filename().string();
    if (found->format == "folder") {
        constexpr std::string_view prefix = "imported-";
        // "imported-my-pack" is shown as "my pack". An id that is only the prefix, or that leaves
        // nothing but blanks, as "imported---" does, is shown unchanged.
        pack.name = pack.id.size() > prefix.size() && pack.id.starts_with(prefix)
                        ? pack.id.substr(prefix.size())
                        : pack.id;
        std::ranges::replace(pack.name, '-', ' ');
        if (trim(pack.name).empty() || pack.id == prefix) pack.name = pack.id;
    }
    auto described = pack.files.size();
    pack.files.merge(sounds_by_name(folder));  // only adds sounds that are not listed yet
    // An unchanged count means that merge() has added nothing, so a pack read from its JSON files
    // need not be written. Once a "folder" pack has been stored, both JSON files are there and the
    // next load reads it as "fnm2".
    bool is_told = found->format == "fnm2" && pack.files.size() == described;
    if (!is_told && !found->is_damaged)
        // The folder may be read-only. Then the pack still works, so ignore the error.
        (void)write_pack(pack, found->format == "hw3" ? "hw3" : "folder");
    return pack;
}

}  // namespace kq
