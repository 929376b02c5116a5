#pragma once

#include "session/registry.h"

namespace kq {

// The user's microphone and loudspeakers on the active tab; without one only the preference changes. Opening
// the microphone on one tab mutes it on all others.
void set_input_muted(TabRegistry& registry, bool muted);
void set_output_muted(TabRegistry& registry, bool deafened);
void mute_other_tabs(TabRegistry& registry, const Tab& tab);

// Away mutes both, coming back restores them. At the end of a connection (`force` false) only what was saved
// is restored.
void mute_for_away(Tab& tab);
void restore_mute_after_away(Tab& tab, bool force);

MuteState load_mute_preference(const fs::path& data_dir);

}  // namespace kq
