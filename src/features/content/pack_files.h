#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/files.h"

namespace kq {

// What sound packs and themes have in common: folders of foreign files that name each other by texts.

// The id of a pack is the name of its folder.
bool is_pack_id(std::string_view id);
// "Mein Pack!" -> "mein-pack"; may be empty.
std::string id_from_name(std::string_view name, std::size_t longest);
// A new folder below `parent` that nobody else gets, named `id` or, when that is taken, `id` and six digits.
Result<fs::path> create_pack_folder(const fs::path& parent, const std::string& id);
// Such a folder while it is filled: gone again with the object unless it gets finished, and at the next start
// when the program was killed.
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
bool is_unfinished_pack(const fs::path& folder);  // nobody reads it yet, and nobody writes into it
void remove_unfinished_packs(const fs::path& parent);

// Folders that make way for a new one beside them. They come back with the object unless it is finished, and
// at the next start when the program was killed before the successor was in its place.
class ReplacedFolders {
  public:
    ReplacedFolders(const fs::path& parent, std::string_view successor);
    ~ReplacedFolders();
    ReplacedFolders(const ReplacedFolders&) = delete;

    Result<> add(const fs::path& folder);  // the one that already has the successor's name comes first
    void finish() { is_finished = true; }

  private:
    const fs::path aside;
    bool is_finished = false;
};
void restore_replaced_folders(const fs::path& parent);

// "sounds\hit.wav" as a path below some folder; none when it would lead out of it.
std::optional<fs::path> safe_relative_path(std::string_view text);
// A file of this folder as it is really written, relative to it: at the place that the text names, else right
// in the folder; packs made elsewhere do not mind upper and lower case. Links that lead out do not count.
std::optional<fs::path> find_pack_file(const fs::path& folder, std::string_view text);
bool is_within(const fs::path& folder, const fs::path& place);  // both exist, and links are followed

std::string lower_extension(const fs::path& file);  // ".wav"

// A name, author or version as lists show it.
std::string shown_text(const std::string& text);
// The order of lists: "Äpfel" beside "Apfel".
std::pair<std::string, std::string> pack_order(std::string_view name);

// A place for a file or folder that is needed for a while, "NAME-" and 32 digits. Whatever has come there is
// gone with the object, and at the next start when the program was killed.
struct ScratchPath {
    ScratchPath(const fs::path& data, std::string_view name);
    ~ScratchPath();
    ScratchPath(const ScratchPath&) = delete;
    // In it, for what an archive holds: a pack without a name is called after its folder.
    fs::path folder_for(const fs::path& archive) const;
    const fs::path path;
};
void remove_scratch(const fs::path& data);

}  // namespace kq
