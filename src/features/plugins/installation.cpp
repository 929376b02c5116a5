#include "features/plugins/installation.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/system_error.h"
#include "base/text.h"
#include "features/content/archives.h"

namespace kq {
namespace {

const std::string staging_name = ".install-";
constexpr ArchiveLimits limits{.size = 1 << 30, .complete = true, .only_zip = true};

std::vector<fs::path> folders_in(const fs::path& parent) {
    std::vector<fs::path> folders;
    std::error_code error, ignored;
    for (fs::directory_iterator entry(parent, error), end; !error && entry != end; entry.increment(error))
        if (entry->is_directory(ignored)) folders.push_back(entry->path());
    std::ranges::sort(folders);
    return folders;
}

// Many archives contain a single folder, and the plugin's files lie in that folder.
Result<fs::path> folder_with_manifest(const fs::path& folder) {
    std::error_code ignored;
    auto has_manifest = [&](const fs::path& each) {
        return fs::is_regular_file(each / "manifest.json", ignored);
    };
    if (has_manifest(folder)) return folder;
    auto inner = folders_in(folder);
    auto found = std::ranges::find_if(inner, has_manifest);
    if (found == inner.end()) return fail("failure.pluginNoManifest");
    return *found;
}

// Copies a file, or a folder with all files and folders in it. The copies are writable, even if the originals
// are not. Another user may be able to write in the source folder. During the copy, they could replace a file
// by a symlink to a private file of the user. So each original is opened only once. `links` is a flag for
// opening it: O_NOFOLLOW if the original was no symlink when its folder was read. Then opening fails if it is
// a symlink now.
Result<> copy_files(const fs::path& from, const fs::path& to, int links = 0) {
    const int file = ::open(from.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | links);
    std::error_code error(file < 0 ? errno : 0, std::generic_category());
    const std::shared_ptr<void> closed(nullptr, [file](void*) { ::close(file); });
    const fs::path opened = "/proc/self/fd/" + std::to_string(file);
    if (!error && fs::is_directory(opened, error)) {
        fs::create_directories(to, error);
        for (fs::directory_iterator entry(opened, error), end; !error && entry != end; entry.increment(error))
            if (auto status = entry->symlink_status(error);
                fs::is_directory(status) || fs::is_regular_file(status))
                TRY(copy_files(entry->path(), to / entry->path().filename(), O_NOFOLLOW));
    } else if (!error) {
        fs::remove(to, error);
        errno = 0;
        if (!error) fs::copy_file(opened, to, error);
        // `fs::copy_file` only reports an I/O error, but `errno` has the exact reason, like "disk full".
        if (error == std::errc::io_error && errno) error = {errno, std::generic_category()};
        if (!error) fs::permissions(to, fs::perms::owner_write, fs::perm_options::add, error);
    }
    if (error) return fail(valid_text((links ? to.filename() : from).string()) + ": " + error.message());
    return {};
}

// Copies what the plugin has stored into the folder of its new version. Stored files replace files of the new
// version that have the same names.
Result<> copy_stored_data(const fs::path& old, const fs::path& folder) {
    std::error_code ignored;
    for (const char* item : {"storage.json", "sounds"}) {
        auto from = old / item, to = folder / item;
        if (!fs::exists(from, ignored)) continue;
        if (!fs::is_directory(from, ignored) || !fs::is_directory(to, ignored)) fs::remove_all(to, ignored);
        TRY(copy_files(from, to));
    }
    return {};
}

// Makes a folder and all folders in it writable, so that they can be deleted, even if the user has made some
// of them read-only. Returns an error if a folder still cannot be deleted.
Result<> make_folders_writable(const fs::path& folder) {
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(folder, error))) return {};
    fs::permissions(folder, fs::perms::owner_all, fs::perm_options::add, error);
    const bool is_empty = fs::is_empty(folder, error);
    if (!error && !is_empty && ::access(folder.c_str(), W_OK | X_OK) != 0)
        error = {errno, std::generic_category()};
    if (error) return fail(valid_text(folder.filename().string()) + ": " + error.message());
    for (auto& inner : folders_in(folder)) TRY(make_folders_writable(inner));
    return {};
}

}  // namespace

StagedPlugin::StagedPlugin(const fs::path& plugins)
    : plugins(plugins), staging(plugins / (staging_name + random_hex(16))) {}

StagedPlugin::~StagedPlugin() {
    std::error_code ignored;
    fs::remove_all(staging, ignored);
}

Result<std::unique_ptr<StagedPlugin>> StagedPlugin::from(const fs::path& plugins, const fs::path& source) {
    std::error_code error;
    if (!fs::exists(source, error)) return fail("failure.pluginMissing");
    TRY(make_folder(plugins));
    std::unique_ptr<StagedPlugin> staged(new StagedPlugin(plugins));
    if (fs::is_directory(source, error)) {
        // Refuse a source folder that contains the plugins' folder: the copy would contain itself.
        if (is_within(source, plugins)) return fail("failure.pluginFormat");
        auto found = TRY(folder_with_manifest(source));
        TRY(read_plugin_manifest(found));  // an invalid manifest is an error before any file is copied
        TRY(copy_files(found, staged->staging));
        staged->folder = staged->staging;
        staged->manifest = TRY(read_plugin_manifest(staged->folder));
        return staged;
    }
    if (lower_extension(source) != ".zip") return fail("failure.pluginFormat");
    if (auto unpacked = unpack_archive(source, staged->staging, limits); !unpacked)
        return fail("failure.pluginArchive", {{"reason", unpacked.error()}});
    staged->folder = TRY(folder_with_manifest(staged->staging));
    staged->manifest = TRY(read_plugin_manifest(staged->folder));
    return staged;
}

Result<> StagedPlugin::replace(const std::optional<InstalledPlugin>& old, bool enabled) const {
    const auto place = plugins / manifest.id;
    // A plugin that works must not be replaced by a version that cannot start.
    if (old && check_plugin_entry(old->folder, old->manifest)) TRY(check_plugin_entry(folder, manifest));
    // The new version takes over the stored data of the plugin that it replaces. If it replaces none, the
    // folder `place` may still exist, with stored data but without a manifest. The new plugin takes over
    // these data, too.
    TRY(copy_stored_data(old ? old->folder : place, folder));
    TRY(write_plugin_switch(folder, enabled));
    declare_plugin_modules(folder, manifest.id);

    std::error_code error;
    ReplacedFolders replaced(plugins, manifest.id);
    if (fs::exists(fs::symlink_status(place, error))) TRY(replaced.add(place));
    if (old && old->folder != place) TRY(replaced.add(old->folder));
    fs::rename(folder, place, error);
    if (error) return system_error(error.value());
    replaced.finish();
    return {};
}

Result<std::optional<InstalledPlugin>> replaced_plugin(const std::vector<InstalledPlugin>& installed,
                                                       std::string_view id) {
    auto id_of = [](const InstalledPlugin& plugin) { return std::string_view(plugin.manifest.id); };
    auto old = std::ranges::find(installed, id, id_of);
    if (old == installed.end())
        old = std::ranges::find(installed, ascii_lower(id),
                                [&](auto& plugin) { return ascii_lower(id_of(plugin)); });
    for (auto plugin = installed.begin(); plugin != installed.end(); ++plugin)
        if (plugin != old && plugin->folder.filename() == id)
            return fail("failure.pluginPlace", {{"name", std::string(id)}, {"other", plugin->manifest.name}});
    if (old == installed.end()) return std::nullopt;
    return *old;
}

Result<> remove_plugin_folder(const fs::path& folder) {
    // If the disk with the user's data is missing, this fails. Otherwise the plugin would seem to be deleted
    // already.
    auto open = expect_data_folder(folder);
    if (open) open = make_folders_writable(folder);
    if (!open) return fail("failure.pluginRemove", {{"reason", open.error()}});
    // Rename the folder before deleting it, so that the plugin list never shows a plugin that is half
    // deleted. If the program is killed while it deletes the files, the next start deletes the rest.
    auto aside = folder.parent_path() / (staging_name + random_hex(16));
    std::error_code error;
    fs::rename(folder, aside, error);
    if (error == std::errc::no_such_file_or_directory) return {};
    if (error) return fail("failure.pluginRemove", {{"reason", error.message()}});
    fs::remove_all(aside, error);
    if (error) log_warning("[plugins] left until the next start: " + aside.string() + ": " + error.message());
    return {};
}

void finish_plugin_changes(const fs::path& plugins) {
    restore_replaced_folders(plugins);
    std::error_code ignored;
    for (auto& folder : folders_in(plugins))
        if (folder.filename().string().starts_with(staging_name)) fs::remove_all(folder, ignored);
}

}  // namespace kq
