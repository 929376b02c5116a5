#pragma once

#include "features/sounds/sound_packs.h"

namespace kq {

// Reads and writes the folder of a sound pack. The pack is described by `settings.ini`, as other voice
// clients write it, or by our own files `pack.json` and `mapping.json`, or only by the names of its sounds,
// which are those of events.

// Where the pack's files are: `folder`, or the first folder right in it that has a description or, failing
// that, sounds.
fs::path find_pack_root(const fs::path& folder);

// A pack as its folder describes it. `format` is the kind of description: "hw3" is `settings.ini`, "fnm2" our
// own files, "folder" only the names of the sounds.
struct PackDescription {
    SoundPack pack;
    std::string format;
    // True if `pack.json` or `mapping.json` has a mistake. They are left alone, because the user may want to
    // mend it.
    bool is_damaged = false;
};
// If an installed pack has both descriptions, `settings.ini` counts, because that is the one that users edit.
// In a pack from elsewhere our own files count. `read_pack` returns nothing if there is neither a description
// nor a sound.
enum class PackOrigin { store, elsewhere };
std::optional<PackDescription> read_pack(const fs::path& folder, PackOrigin origin = PackOrigin::store);

// Writes `pack.json` and `mapping.json` if they have to change.
Result<> write_pack(const SoundPack& pack, std::string_view format);

// Reads an installed pack. What `pack.json` and `mapping.json` do not say yet is added to them.
std::optional<SoundPack> load_sound_pack(const fs::path& folder);

}  // namespace kq
