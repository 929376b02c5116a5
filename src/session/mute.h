#pragma once

#include "session/registry.h"

namespace kq {

// Opens the microphone on the active tab, or mutes it on every tab: a user who wants to be silent must not be
// heard anywhere. Without a tab only the preference changes.
void set_input_muted(TabRegistry& registry, bool muted);
// For keys and the tray icon, where the user may not see which tab is active. Opens the microphone on the tab
// where it was open before the user muted it, unless they have chosen another tab since.
void open_microphone_again(TabRegistry& registry);
// Turns the loudspeakers of the active tab off or on. While they are off, the tab's microphone is muted, too.
void set_output_muted(TabRegistry& registry, bool deafened);

// Like `set_output_muted`, but for a key, which does not belong to a tab. "Off" also mutes a microphone that
// is open on another tab; the sound stays on there. "On" opens that microphone again, unless the user has
// muted it themselves or chosen another tab since. If the user is away on the active tab, its sound is off
// anyway until they come back: then only the microphone on the other tab changes.
void turn_sound_by_key(TabRegistry& registry, bool off);
bool is_away(const TabRegistry& registry);  // whether the user is away on the active tab

// A new tab takes the microphone from the others. If the new tab is closed, or never reaches its server, it
// gives the microphone back.
void take_microphone_for_new_tab(Tab& tab);
void give_microphone_back(const Tab& taker);
void keep_microphone(const Tab& taker);  // `taker` never gives the microphone back
// For a tab that is opened again while another tab has its microphone: it gets the microphone back from the
// tab `taken_by`.
void wait_for_microphone(Tab& tab, const std::string& taken_by);
// While the tab keeps trying to reach its server, the user is heard on the tab where they were heard before.
void lend_microphone_back(Tab& taker);

// Being away mutes microphone and loudspeakers. Coming back restores both, except for a microphone that
// another tab has taken meanwhile. At the end of a connection (`force` is false) they are restored only if
// the user was away.
void mute_for_away(Tab& tab);
void restore_mute_after_away(Tab& tab, bool force);

Result<> store_mute_preference(const fs::path& data_dir, const MuteState& state);
// If the file exists but cannot be understood, the microphone is muted.
MuteState load_mute_preference(const fs::path& data_dir);

}  // namespace kq
