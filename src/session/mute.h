#pragma once

#include "session/registry.h"

namespace kq {

// If `muted` is false, opens the microphone on the active tab. If it is true, mutes the microphone on all
// tabs, because users who want to be silent must not be heard anywhere. If there is no tab, only the
// preference changes.
void set_input_muted(TabRegistry& registry, bool muted);
// For keys and the tray icon, where the user may not see which tab is active. Opens the microphone on the tab
// where it was before the user muted it. If they have switched to another tab since, it opens on the active
// tab.
void open_microphone_again(TabRegistry& registry);
// Turns the sound of the active tab off or on. While it is off, the tab's microphone is muted, too.
void set_output_muted(TabRegistry& registry, bool deafened);

// Like `set_output_muted`, but for a key, which does not belong to a tab. "Off" also mutes a microphone that
// is open on another tab, but the sound of that tab stays on. "On" opens that microphone again, unless the
// user has muted it themselves or switched to another tab since. If the user is away on the active tab, its
// sound is off anyway until they come back. Then only the microphone on the other tab changes.
void turn_sound_by_key(TabRegistry& registry, bool off);
bool is_away(const TabRegistry& registry);  // whether the user is away on the active tab

// A new tab takes the microphone from the other tabs. If the user closes the new tab, or it never reaches its
// server, it gives the microphone back.
void take_microphone_for_new_tab(Tab& tab);
void give_microphone_back(const Tab& taker);
void keep_microphone(const Tab& taker);  // `taker` will never give the microphone back
// Call this if a tab is opened again while another one has its microphone. The tab `taken_by` will give the
// microphone back to it.
void wait_for_microphone(Tab& tab, const std::string& taken_by);
// The tab is still trying to reach its server. Until it has, the user talks on the tab where they talked
// before.
void return_microphone_until_login(Tab& taker);

// When the user goes away, the microphone and the sound are turned off. When they come back, both are
// restored, except for a microphone that another tab has taken since. If the connection ends (`force` is
// false), they are restored only if the user was away.
void mute_for_away(Tab& tab);
void restore_mute_after_away(Tab& tab, bool force);

Result<> store_mute_preference(const fs::path& data_dir, const MuteState& state);
// If the file is damaged, the microphone is muted.
MuteState load_mute_preference(const fs::path& data_dir);

}  // namespace kq
