#pragma once

#include <functional>
#include <vector>

#include "features/sounds/sound_events.h"

namespace kq {

struct SoundPack {
    std::string id, name;
    fs::path folder;
    std::optional<std::string> author, version;
    std::optional<std::string> catalog_id;  // of the offer that it was downloaded from
    std::optional<std::string> image_file;  // a preview of it, in its folder
    SoundFiles files;

    Json json() const;  // for pages
};

struct ActiveSoundPack {
    std::string id = "speech";
    std::string catalog_id;
    std::optional<std::int64_t> updated_at;  // Unix milliseconds
    bool is_stored = false;                  // the user has chosen
};

// The sound packs: those that the user has installed, folders below `soundpacks/` in the data folder, and
// those that come with the program. Nothing is kept in memory, so a pack may be changed by hand at any time.
// Every function reads or writes files: for the pool.
class SoundPacks {
  public:
    // `program_file` reads a file of the frontend: "/soundpacks/speech/de/connection.connected.wav".
    using ProgramFile = std::function<std::optional<std::string>(const std::string& path)>;
    SoundPacks(fs::path data, fs::path program_folder, ProgramFile program_file);

    fs::path folder() const;  // made when it is missing
    std::vector<SoundPack> installed() const;
    std::optional<SoundPack> find_by_catalog_id(std::string_view catalog_id) const;
    std::optional<fs::path> folder_of(std::string_view id) const;  // of an installed one

    ActiveSoundPack active() const;
    Result<std::string> choose(
        std::string_view id) const;              // the id that was stored: old names lead to new ones
    Result<> remove(std::string_view id) const;  // in place of the active one "speech" is chosen

    Result<SoundPack> create(std::string_view name) const;  // with nothing in it but what explains it
    // A folder, an archive, or a file that lies in the pack's folder. What is in folder() already stays
    // there.
    Result<SoundPack> import(const fs::path& source, const std::string& catalog_id = "") const;

    // The same for an offer of the catalog. It takes the place of the pack that came from the same offer,
    // which comes back when this fails.
    Result<SoundPack> install(const fs::path& archive, const std::string& catalog_id) const;

    // A sound of any pack as a file on the disk. What only lies within the program is copied once.
    std::optional<fs::path> find_sound(const std::string& id, const std::string& file) const;
    void remove_old_copies() const;  // made by other versions of the program
    // At the start: what was under way when the program was killed is gone, and the packs are as before it.
    void finish_imports() const;

  private:
    bool exists(std::string_view id) const;
    std::optional<std::string> resolve(std::string_view id) const;
    std::optional<fs::path> copy_from_program(const std::string& id, const std::string& file) const;
    Result<SoundPack> import_folder(const fs::path& source, const std::string& catalog_id) const;

    const fs::path data, program_packs, copies;
    const ProgramFile program_file;
};

}  // namespace kq
