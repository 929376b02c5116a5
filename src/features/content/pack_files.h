#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/files.h"

namespace kq {

// Functions for sound packs and themes. Each pack or theme is a folder with files from other people. These
// files refer to each other by name.

// The id of a pack is the name of its folder.
bool is_pack_id(std::string_view id);
// Makes an id from a name: "Mein Pack!" gives "mein-pack". May be empty.
std::string id_from_name(std::string_view name, std::size_t longest);
// Creates a new folder below `parent`. Its name is `id`, or `id` and six random digits if that is taken.
Result<fs::path> create_pack_folder(const fs::path& parent, const std::string& id);
// A new pack's folder while files are still being added to it. The destructor deletes the folder, unless
// `finish` was called. If the program is killed before that, its next start deletes the folder.
class NewPackFolder {
  public:
    explicit NewPackFolder(fs::path folder);
    ~NewPackFolder();
    NewPackFolder(const NewPackFolder&) = delete;

    void finish();
    std::string id() const { return path.filename().string(); }
    const fs::path path;

  private:
    bool is_finished = false;
};
bool is_unfinished_pack(const fs::path& folder);  // true = still being filled, so do not use it yet
void remove_unfinished_packs(const fs::path& parent);

// Moves old folders aside, so that a new folder can replace them. `successor` is the name of the new folder.
// Call `finish` when the new folder is complete. Otherwise the destructor moves the old folders back. If the
// program is killed before the new folder is in its place, the next start moves them back.
class ReplacedFolders {
  public:
    ReplacedFolders(const fs::path& parent, std::string_view successor);
    ~ReplacedFolders();
    ReplacedFolders(const ReplacedFolders&) = delete;

    // Moves an old folder aside. If one of the old folders has the same name as the new one, begin with that
    // folder. The program could be killed before it has moved all of them. If that folder were still in its
    // place, the next start would take it for the new one, and delete the folders that were already moved
    // aside.
    Result<> add(const fs::path& folder);
    void finish() { is_finished = true; }

  private:
    const fs::path old_folders;
    bool is_finished = false;
};
void restore_replaced_folders(const fs::path& parent);

// Turns a text like "sounds\hit.wav" into a path below some folder. Returns nullopt if the path would lead
// out of that folder.
std::optional<fs::path> safe_relative_path(std::string_view text);
// Finds the file that a text names, and returns its real path, relative to the folder. If there is no file at
// that path, a file of the same name directly in the folder is used. Upper and lower case may differ, because
// packs may come from systems that ignore case. Symlinks that lead out of the folder are not followed.
std::optional<fs::path> find_pack_file(const fs::path& folder, std::string_view text);
bool is_within(const fs::path& folder, const fs::path& place);  // both must exist; symlinks are followed

std::string lower_extension(const fs::path& file);  // the file's extension in lower case, like ".wav"

// Shortens a pack's name, author or version for lists: one line of at most 100 characters.
std::string shown_text(const std::string& text);
// The sort key for lists: "Äpfel" comes beside "Apfel".
std::pair<std::string, std::string> pack_order(std::string_view name);

// A path for a temporary file or folder, "NAME-" and 32 random digits. The destructor deletes what is there.
// If the program is killed before, the next start deletes it.
struct ScratchPath {
    ScratchPath(const fs::path& data, std::string_view name);
    ~ScratchPath();
    ScratchPath(const ScratchPath&) = delete;
    // A path in the temporary folder to which an archive can be unpacked. It has the archive's name, because
    // a pack without a name is called after its folder.
    fs::path folder_for(const fs::path& archive) const;
    const fs::path path;
};
void remove_scratch(const fs::path& data);

}  // namespace kq
