#pragma once

#include "features/sounds/sound_packs.h"

namespace kq {

// The folder of one pack: `settings.ini` as other voice clients write it, or `pack.json` and `mapping.json`,
// or only sounds that are named after events.

// The folder, or the first one right in it that has a description.
fs::path find_pack_root(const fs::path& folder);

// As it stands there; none when there is neither a description nor a sound. `format` says where it comes
// from.
struct PackDescription {
    SoundPack pack;
    std::string format;
    bool is_damaged = false;  // one of the files has a mistake, which somebody may want to mend
};
// In the store `settings.ini` comes first, since it is the one that people write; elsewhere our own files do.
enum class PackOrigin { store, elsewhere };
std::optional<PackDescription> read_pack(const fs::path& folder, PackOrigin origin = PackOrigin::store);

// Brings pack.json and mapping.json up to date.
Result<> write_pack(const SoundPack& pack, std::string_view format);

// The pack in the store's folder; what its own files do not say yet is written down.
std::optional<SoundPack> load_sound_pack(const fs::path& folder);

}  // namespace kq
