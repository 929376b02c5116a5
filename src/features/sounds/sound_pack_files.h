#pragma once

#include "features/sounds/sound_packs.h"

namespace kq {

// Reads and writes the folder of a sound pack. There are three kinds of packs. Packs for other voice clients
// have a `settings.ini`. Our own packs have `pack.json` and `mapping.json`. A pack without a description has
// only sounds, whose file names are the names of events.

// The folder that has the pack's files: `folder` or one of its subfolders. A folder with a description is
// preferred to one that has only sounds.
fs::path find_pack_root(const fs::path& folder);

// A pack as its folder describes it. `format` is "hw3" if the pack has a `settings.ini`, "fnm2" if it has our
// own `pack.json` and `mapping.json`, and "folder" if only the names of its sound files describe it.
struct PackDescription {
    SoundPack pack;
    std::string format;
    // True if `pack.json` or `mapping.json` has a mistake. These files are then not overwritten, because the
    // user may want to repair them.
    bool is_damaged = false;
};
// A pack may have two descriptions: `settings.ini`, and our own files `pack.json` and `mapping.json`. In an
// installed pack (`PackOrigin::store`), `settings.ini` has priority, because users edit that file. In a pack
// from elsewhere, our own files have priority. `read_pack` returns nothing if the folder has neither a
// description nor a sound.
enum class PackOrigin { store, elsewhere };
std::optional<PackDescription> read_pack(const fs::path& folder, PackOrigin origin = PackOrigin::store);

// Writes `pack.json` and `mapping.json` if they have to change.
Result<> write_pack(const SoundPack& pack, std::string_view format);

// Reads an installed pack, and adds missing data to its `pack.json` and `mapping.json`.
std::optional<SoundPack> load_sound_pack(const fs::path& folder);

}  // namespace kq
