#include "features/content/pack_files.h"

#include <fstream>

#include "base/clean_text.h"
#include "base/data_folder.h"
#include "base/system_error.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr const char* unfinished_mark = ".kq-unfinished";
constexpr const char* scratch = "scratch";

// Finds the file or folder with this name in `folder`. If there is none, this returns one whose name differs
// only in upper and lower case.
std::optional<fs::path> find_entry(const fs::path& folder, const fs::path& name) {
    std::error_code error;
    if (fs::exists(folder / name, error)) return name;
    auto wanted = lower(name.string());
    std::optional<fs::path> found;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (auto other = entry->path().filename();
            lower(other.string()) == wanted && (!found || other < *found))
            found = other;
    return found;
}

std::optional<fs::path> find_file(const fs::path& folder, const fs::path& wanted) {
    fs::path found;
    for (const auto& segment : wanted) {
        auto entry = find_entry(folder / found, segment);
        if (!entry) return {};
        found /= *entry;
    }
    std::error_code error;
    if (!fs::is_regular_file(folder / found, error) || !is_within(folder, folder / found)) return {};
    return found;
}

// While a new folder replaces old ones, the old ones are kept in a folder called ".replaced-NAME", where NAME
// is the name of the new folder.
const std::string replaced = ".replaced-";
const std::string discarded = ".discarded-";

// Reads all entries at once, because the folder may change while the caller goes through them.
std::vector<fs::path> entries_of(const fs::path& folder) {
    std::vector<fs::path> entries;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(entry->path());
    return entries;
}

// Moves the old folders back after a replacement has failed. If one of them has the name of the new folder
// (`successor`), it is moved last. So if the program is killed in between, there is no folder with this name.
// The next start then knows that the replacement has failed, and moves the remaining folders back.
void put_back(const fs::path& old_folders) {
    std::error_code ignored;
    auto folders = entries_of(old_folders);
    const auto successor = old_folders.filename().string().substr(replaced.size());
    std::ranges::sort(folders, {}, [&](const fs::path& folder) { return folder.filename() == successor; });
    for (const auto& folder : folders)
        fs::rename(folder, old_folders.parent_path() / folder.filename(), ignored);
    fs::remove(old_folders, ignored);
}

// Deletes the replaced folders. They are renamed first: if some files cannot be deleted now, the old name is
// still free for the next change. The next start of the program deletes the rest.
void discard(const fs::path& old_folders) {
    std::error_code ignored;
    const auto place = old_folders.parent_path() / (discarded + random_hex(16));
    fs::rename(old_folders, place, ignored);
    fs::remove_all(place, ignored);
}

// Cleans up after a replacement that was interrupted, for example because the program was killed. If the new
// folder is in its place, the replaced folders are deleted. Otherwise they are moved back.
void finish_interrupted_change(const fs::path& old_folders) {
    std::error_code ignored;
    auto successor = old_folders.parent_path() / old_folders.filename().string().substr(replaced.size());
    if (fs::exists(successor, ignored) && !fs::is_empty(successor, ignored))
        discard(old_folders);
    else
        put_back(old_folders);
}

}  // namespace

bool is_pack_id(std::string_view id) {
    constexpr std::string_view forbidden("/:\\\0", 4);
    return !id.empty() && id != "." && !id.contains("..") && id.find_first_of(forbidden) == id.npos;
}

std::string id_from_name(std::string_view name, std::size_t longest) {
    std::string id;
    bool apart = false;
    for (char c : lower(name)) {
        bool stays = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
        if (stays && apart && !id.empty()) id += '-';
        if (stays) id += c;
        apart = !stays;
    }
    return id.substr(0, longest);
}

Result<fs::path> create_pack_folder(const fs::path& parent, const std::string& id) {
    TRY(make_folder(parent));
    std::error_code error;
    for (auto place = parent / id;; place = parent / (id + "-" + random_hex(6))) {
        if (fs::create_directory(place, error)) return place;
        if (error) return system_error(error.value());
    }
}

NewPackFolder::NewPackFolder(fs::path folder) : path(std::move(folder)) {
    std::ofstream(path / unfinished_mark);
}

NewPackFolder::~NewPackFolder() {
    std::error_code ignored;
    if (!is_finished) fs::remove_all(path, ignored);
}

void NewPackFolder::finish() {
    std::error_code ignored;
    fs::remove(path / unfinished_mark, ignored);
    is_finished = true;
}

bool is_unfinished_pack(const fs::path& folder) {
    std::error_code ignored;
    return fs::exists(folder / unfinished_mark, ignored);
}

void remove_unfinished_packs(const fs::path& parent) {
    std::error_code ignored;
    for (const auto& folder : entries_of(parent))
        if (is_unfinished_pack(folder)) fs::remove_all(folder, ignored);
}

ReplacedFolders::ReplacedFolders(const fs::path& parent, std::string_view successor)
    : old_folders(parent / (replaced + std::string(successor))) {}

ReplacedFolders::~ReplacedFolders() {
    is_finished ? discard(old_folders) : put_back(old_folders);
}

Result<> ReplacedFolders::add(const fs::path& folder) {
    std::error_code error;
    if (fs::exists(old_folders / folder.filename(), error)) finish_interrupted_change(old_folders);
    fs::create_directory(old_folders, error);
    if (!error) fs::rename(folder, old_folders / folder.filename(), error);
    if (error) return system_error(error.value());
    return {};
}

void restore_replaced_folders(const fs::path& parent) {
    std::error_code ignored;
    for (const auto& entry : entries_of(parent)) {
        auto name = entry.filename().string();
        if (name.starts_with(discarded)) fs::remove_all(entry, ignored);
        if (name.starts_with(replaced)) finish_interrupted_change(entry);
    }
}

std::optional<fs::path> safe_relative_path(std::string_view text) {
    std::string slashes(text);
    std::ranges::replace(slashes, '\\', '/');
    if (text.contains('\0')) return {};
    fs::path path;
    for (auto segment : split(slashes, '/')) {
        if (segment.empty() || segment == ".") continue;
        if (segment == ".." || segment.contains(':')) return {};
        path /= segment;
    }
    if (path.empty()) return {};
    return path;
}

std::optional<fs::path> find_pack_file(const fs::path& folder, std::string_view text) {
    if (auto path = safe_relative_path(text))
        if (auto found = find_file(folder, *path)) return found;
    auto name = safe_relative_path(text.substr(text.find_last_of("/\\") + 1));
    return name ? find_file(folder, *name) : std::nullopt;
}

bool is_within(const fs::path& folder, const fs::path& place) {
    std::error_code error;
    auto root = fs::canonical(folder, error);
    if (error) return false;
    auto inner = fs::canonical(place, error);
    return !error && std::ranges::mismatch(root, inner).in1 == root.end();
}

std::string lower_extension(const fs::path& file) {
    return lower(file.extension().string());
}

std::string shown_text(const std::string& text) {
    constexpr std::size_t longest = 100;
    return first_characters(clean_line(text), longest);
}

std::pair<std::string, std::string> pack_order(std::string_view name) {
    auto folded = lower(name);
    for (auto [letter, plain] : {std::pair("ä", "a"), {"ö", "o"}, {"ü", "u"}, {"ß", "ss"}})
        replace_all(folded, letter, plain);
    return {folded, std::string(name)};
}

// Temporary files go into the data folder, because the system's temporary folder may be in memory (tmpfs).
ScratchPath::ScratchPath(const fs::path& data, std::string_view name)
    : path(data / scratch / (std::string(name) + "-" + random_hex(32))) {
    // Ignore an error here. If the folder cannot be created, the caller gets an error when it writes into the
    // folder.
    (void)make_folder(path.parent_path());
}

ScratchPath::~ScratchPath() {
    std::error_code ignored;
    fs::remove_all(path, ignored);
}

fs::path ScratchPath::folder_for(const fs::path& archive) const {
    std::error_code ignored;
    fs::create_directory(path, ignored);
    // without its ending ".zip", the file name "...zip" becomes "..", which would mean the parent folder
    auto name = archive.stem();
    return path / (name == "." || name == ".." ? "pack" : name);
}

void remove_scratch(const fs::path& data) {
    std::error_code ignored;
    fs::remove_all(data / scratch, ignored);
}

}  // namespace kq
