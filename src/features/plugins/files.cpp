#include "features/plugins/files.h"

#include <botan/hash.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/data_folder.h"
#include "base/folder_size.h"
#include "base/new_file.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/write_all.h"
#include "features/plugins/paths.h"

namespace kq {
namespace {

constexpr const char* storage_name = "storage.json";
constexpr std::size_t largest_storage = 16 << 20;

std::unexpected<Error> no_access(const fs::path& path) {
    return fail("EACCES: Zugriff außerhalb des Plugin-Ordners verweigert, '" + path_for_plugin(path) + "'",
                "EACCES");
}

// Converts an error of the system into the form that plugins expect: "ENOENT: No such file or directory,
// '\a\b'".
std::unexpected<Error> file_error(int error, const fs::path& path, std::string text = {}) {
    std::string_view code = error == ENOENT                     ? "ENOENT"
                            : error == EACCES || error == EPERM ? "EACCES"
                            : error == EEXIST                   ? "EEXIST"
                                                                : "EIO";
    if (text.empty()) text = std::generic_category().message(error);
    return fail(std::string(code) + ": " + text + ", '" + path_for_plugin(path) + "'", code);
}

// A path in a plugin's call: `shown` is the path for error messages, and `real` is the path to open.
struct Place {
    fs::path shown, real;

    Result<Json> outcome(const std::error_code& error) const {
        if (error) return file_error(error.value(), shown);
        return Json();
    }
    // Adds a code to `error`, which has only a text, because plugins expect a code. If the system does not
    // let the program access the path `touched`, the code says why, like "EACCES". Otherwise it is "EIO".
    std::unexpected<Error> failure(const Error& error, const fs::path& touched, int mode) const {
        return file_error(::access(touched.c_str(), mode) != 0 ? errno : EIO, shown, error.text);
    }
};

Result<fs::path> named_path(const PluginFiles& files, const Json& arguments, std::string_view key) {
    std::string text = text_at(arguments, key);
    if (trim(text).empty()) return fail("ENOENT: no such file or directory, ''", "ENOENT");
    if (text.starts_with("file:///")) text.erase(0, 7);
    return plugin_path(files.folder, text);
}

Result<Place> to_read(const PluginFiles& files, const Json& arguments, std::string_view key) {
    auto path = TRY(named_path(files, arguments, key));
    if (auto real = readable_place(files, path)) return Place{path, *real};
    return no_access(path);
}

// The program's own files in the plugin's folder. The plugin must not write them: it could give itself
// permissions or switch itself on again. Some disks ignore the case of letters, so the names are compared in
// lower case.
bool is_clients_own(const fs::path& place, const fs::path& folder) {
    auto name = lower(place.filename().string());
    return place.parent_path() == folder && (name == "manifest.json" || name == "state.json");
}

// Returns the path that the plugin wants to change, or an error if it may not do that. `entry` is true if the
// plugin wants to rename or delete the path, and false if it only changes a file's content. If `entry` is
// true, a symlink is not followed, and the plugin's own folder is refused.
Result<Place> to_change(const PluginFiles& files, const Json& arguments, std::string_view key,
                        bool entry = false) {
    auto path = TRY(named_path(files, arguments, key));
    auto home = real_path_within(files.folder, files.folder);
    auto real = real_path_within(files.folder, entry ? path.parent_path() : path);
    if (home && entry && real) *real /= path.filename();
    if (!home || !real || is_clients_own(*real, *home)) return no_access(path);
    return Place{path, *real};
}

Result<> check_space(const fs::path& folder, std::uintmax_t size) {
    std::error_code unknown;
    auto space = fs::space(folder, unknown);
    if (!unknown && space.available < size + left_for_settings) return file_error(ENOSPC, folder);
    return {};
}

Result<std::string> sent_bytes(const Json& arguments) {
    auto bytes = from_strict_base64(text_at(arguments, "data"));
    if (!bytes) return fail("data is not valid Base64");
    return std::move(*bytes);
}

Result<> append(const fs::path& place, std::string_view bytes) {
    TRY(expect_data_folder(place));
    int file =
        ::open(place.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666);
    if (file < 0) return system_error();
    auto result = write_all(file, bytes);
    if (::close(file) != 0 && result) result = system_error();
    return result;
}

Result<> replace(const fs::path& place, std::string_view bytes) {
    auto file = TRY(NewFile::create_document(place, ".new-" + random_hex(8)));
    TRY(file.write(bytes));
    return file.finish(false);
}

// Creates an empty file. If several callers want the same free name at once, only one of them gets it.
Result<> take_name(const Place& place) {
    TRY(expect_data_folder(place.real));
    int file = ::open(place.real.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file < 0) return file_error(errno, place.shown);
    ::close(file);
    return {};
}

Result<Json> stat_record(const Place& place) {
    struct statx info{};
    if (::statx(AT_FDCWD, place.real.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &info) != 0)
        return file_error(errno, place.shown);
    auto time = [](const statx_timestamp& stamp) {
        return std::max(0.0, double(stamp.tv_sec * 1000 + stamp.tv_nsec / 1'000'000));
    };
    double born = time(info.stx_mask & STATX_BTIME ? info.stx_btime : info.stx_ctime);
    bool folder = S_ISDIR(info.stx_mode);
    return Json{{"size", info.stx_size},           {"isFile", !folder}, {"isDirectory", folder},
                {"mtimeMs", time(info.stx_mtime)}, {"ctimeMs", born},   {"birthtimeMs", born}};
}

Result<Json> list_folder(const Place& place) {
    std::error_code error;
    std::map<std::string, Json> entries;
    for (fs::directory_iterator entry(place.real, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code unknown;
        auto status = entry->symlink_status(unknown);
        if (unknown) continue;
        auto name = valid_text(entry->path().filename().string());
        entries[name] = {{"name", name},
                         {"isDirectory", fs::is_directory(status)},
                         {"isFile", !fs::is_directory(status) && !fs::is_symlink(status)}};
    }
    if (error) return file_error(error.value(), place.shown);
    auto list = Json::array();
    for (auto& [name, entry] : entries) list.push_back(std::move(entry));
    return list;
}

Result<Json> make_folder(const Place& place, bool recursive) {
    TRY(expect_data_folder(place.real));
    std::error_code error;
    if (recursive)
        fs::create_directories(place.real, error);
    else if (!fs::create_directory(place.real, error) && !error)
        error = std::make_error_code(std::errc::file_exists);
    return place.outcome(error);
}

Result<Json> remove_entry(const Place& place, bool recursive, bool force) {
    std::error_code error;
    bool removed = recursive ? fs::remove_all(place.real, error) > 0 : fs::remove(place.real, error);
    if (!error && !removed && !force) error = std::make_error_code(std::errc::no_such_file_or_directory);
    return place.outcome(error);
}

}  // namespace

std::optional<std::string> from_strict_base64(std::string_view text) {
    auto bytes = from_base64(text);
    if (bytes && base64(*bytes) != text) return {};
    return bytes;
}

std::optional<fs::path> readable_place(const PluginFiles& files, const fs::path& path) {
    if (path_within(files.folder, path)) return real_path_within(files.folder, path);
    // The plugin may also read in folders that the user has picked for it. Symlinks in these folders are the
    // user's own, so they are followed.
    for (const fs::path& picked : files.picked)
        if (auto place = path_within(picked, path)) return place;
    return {};
}

Result<fs::path> file_to_read(const PluginFiles& files, const Json& arguments, std::string_view key) {
    return TRY(to_read(files, arguments, key)).real;
}

std::uintmax_t stored_in_browser(const BrowserFolders& folders) {
    std::uintmax_t size = 0;
    for (auto& folder : folders) size += bytes_in(folder);
    return size;
}

bool fills_disk(const BrowserFolders& folders, std::uintmax_t stored_before) {
    return !check_space(folders[0].parent_path(), 0) &&
           stored_in_browser(folders) > stored_before + left_for_settings;
}

void delete_browser_data(const BrowserFolders& folders) {
    std::error_code ignored;
    for (auto& folder : folders)
        if (!check_space(folder.parent_path(), 0)) fs::remove_all(folder, ignored);
}

Result<Json> call_plugin_files(const PluginFiles& files, std::string_view op, const Json& arguments) {
    if (op == "fs.readFile") {
        auto place = TRY(to_read(files, arguments, "path"));
        auto bytes = read_file(place.real);
        if (!bytes) return place.failure(bytes.error(), place.real, R_OK);
        return base64(*bytes);
    }
    if (op == "fs.writeFile" || op == "fs.appendFile") {
        auto place = TRY(to_change(files, arguments, "path"));
        auto bytes = TRY(sent_bytes(arguments));
        TRY(check_space(files.folder, bytes.size()));
        bool is_new = op == "fs.writeFile" && flag_at(arguments, "exclusive");
        if (is_new) TRY(take_name(place));
        auto written = (op == "fs.writeFile" ? replace : append)(place.real, bytes);
        if (!written && is_new) ::unlink(place.real.c_str());
        std::error_code none;
        bool is_there = fs::exists(place.real, none);
        if (!written)
            return place.failure(written.error(), is_there ? place.real : place.real.parent_path(), W_OK);
        return Json();
    }
    if (op == "fs.mkdir")
        return make_folder(TRY(to_change(files, arguments, "path")), flag_at(arguments, "recursive"));
    if (op == "fs.readdir") return list_folder(TRY(to_read(files, arguments, "path")));
    if (op == "fs.stat") return stat_record(TRY(to_read(files, arguments, "path")));
    if (op == "fs.exists") {
        auto place = readable_place(files, TRY(named_path(files, arguments, "path")));
        std::error_code error;
        return place && fs::exists(*place, error);
    }
    if (op == "fs.copyFile") {
        auto from = TRY(to_read(files, arguments, "from")), to = TRY(to_change(files, arguments, "to"));
        std::error_code error;
        auto size = fs::file_size(from.real, error);
        TRY(check_space(files.folder, error ? 0 : size));
        fs::copy_file(from.real, to.real,
                      flag_at(arguments, "keepExisting") ? fs::copy_options::skip_existing
                                                         : fs::copy_options::overwrite_existing,
                      error);
        return from.outcome(error);
    }
    if (op == "fs.rename") {
        auto from = TRY(to_change(files, arguments, "from", true)),
             to = TRY(to_change(files, arguments, "to", true));
        std::error_code error;
        fs::rename(from.real, to.real, error);
        return from.outcome(error);
    }
    if (op == "fs.unlink") {
        auto place = TRY(to_change(files, arguments, "path", true));
        if (::unlink(place.real.c_str()) != 0) return file_error(errno, place.shown);
        return Json();
    }
    if (op == "fs.rm")
        return remove_entry(TRY(to_change(files, arguments, "path", true)), flag_at(arguments, "recursive"),
                            flag_at(arguments, "force"));
    return fail("Unbekannte Plugin-Funktion: " + std::string(op));
}

Result<Json> plugin_digest(const Json& arguments) {
    static const std::map<std::string, std::string, std::less<>> known{
        {"sha1", "SHA-1"}, {"sha256", "SHA-256"}, {"sha512", "SHA-512"}, {"md5", "MD5"}};
    auto bytes = TRY(sent_bytes(arguments));
    auto name = ascii_lower(text_at(arguments, "alg"));
    std::erase(name, '-');
    auto found = known.find(name);
    if (found == known.end()) return fail("Digest method not supported: " + name);
    auto digest = Botan::HashFunction::create_or_throw(found->second)
                      ->process(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    return base64({reinterpret_cast<const char*>(digest.data()), digest.size()});
}

Json read_plugin_storage(const fs::path& folder, const Json& arguments) {
    Json stored;
    if (real_path_within(folder, folder / storage_name)) stored = read_json_file(folder, storage_name);
    if (!stored.is_object()) return {{"found", false}};
    auto value = stored.find(text_at(arguments, "key"));
    if (value == stored.end()) return {{"found", false}};
    return {{"found", true}, {"value", std::move(*value)}};
}

Result<Json> write_plugin_storage(const fs::path& folder, const Json& arguments) {
    auto key = text_at(arguments, "key");
    Json value = arguments.is_object() && arguments.contains("value") ? arguments["value"] : Json();
    auto file = folder / storage_name;
    std::error_code unknown;
    if (!real_path_within(folder, file) || !fs::is_directory(folder, unknown)) return no_access(file);
    TRY(check_space(folder, largest_storage));
    bool full = false;
    auto written = update_json_file(
        folder, storage_name,
        [&](Json& stored) {
            Json changed = stored;
            changed[key] = std::move(value);
            full = json_text(changed).size() > largest_storage;
            if (!full) stored = std::move(changed);
        },
        [](const Json& stored) { return stored.is_object(); });
    if (full) return file_error(EFBIG, file);
    if (!written) return Place{file, file}.failure(written.error(), folder, W_OK);
    return Json();
}

}  // namespace kq
