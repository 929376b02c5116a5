#pragma once

#include "session/registry.h"

namespace kq {

// Opens the microphone on the active tab, or closes it on every tab: whoever wants to be silent is heard
// nowhere. Without a tab only the preference changes.
void set_input_muted(TabRegistry& registry, bool muted);
// For who does not look at the active tab: where it was open before he closed it, unless he has chosen
// another tab since.
void open_microphone_again(TabRegistry& registry);
// The loudspeakers of the active tab; without them the microphone there is muted, too.
void set_output_muted(TabRegistry& registry, bool deafened);

// The same by key, which knows no tabs: "off" also closes a microphone that is open on another one, where the
// sound stays on, and "on" opens that again, unless he has muted himself or chosen another tab since.
// Where he is away the sound is off anyway, until he is back: there only the other one matters.
void turn_sound_by_key(TabRegistry& registry, bool off);
bool is_away(const TabRegistry& registry);  // on the active tab

// A new tab takes the microphone from the others. When it closes, or never gets onto its server, it gives it
// back.
void take_microphone_for_new_tab(Tab& tab);
void give_microphone_back(const Tab& taker);
void keep_microphone(const Tab& taker);  // whatever becomes of the tab
// For a tab that is opened anew while another one has its microphone.
void wait_for_microphone(Tab& tab, const std::string& taken_by);
// The tab goes on trying to get onto its server. Meanwhile the user is heard where he was.
void lend_microphone_back(Tab& taker);

// Away mutes both, coming back restores them, but for a microphone that another tab has taken meanwhile. At
// the end of a connection (`force` false) only what was saved is restored.
void mute_for_away(Tab& tab);
void restore_mute_after_away(Tab& tab, bool force);

Result<> store_mute_preference(const fs::path& data_dir, const MuteState& state);
// Silent when there is a file that cannot be understood.
MuteState load_mute_preference(const fs::path& data_dir);

}  // namespace kq
