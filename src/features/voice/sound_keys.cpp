#include "features/voice/sound_keys.h"

#include <algorithm>

#include "base/log.h"
#include "base/moment.h"
#include "session/mute.h"
#include "session/voice_routing.h"

namespace kq {

bool SoundKeys::would_mute(const std::string& action) const {
    const ShownMicrophone now = shown_microphone(tabs);
    if (action == "sound-toggle") return !now.deafened || (is_away(tabs) && !now.muted);
    return action == "microphone-mute" || (action == "microphone-toggle" && !now.muted);
}

void SoundKeys::apply(const std::string& action, bool mutes) {
    if (action == "sound-toggle")
        turn_sound_by_key(tabs, mutes);
    else if (mutes)
        set_input_muted(tabs, true);
    else if (shown_microphone(tabs).muted)
        open_microphone_again(tabs);
}

void SoundKeys::click(const std::string& action, const std::string& window, std::int64_t time) {
    pressed.erase(action);
    press(action, window, time);
}

void SoundKeys::press(const std::string& action, const std::string& window, std::int64_t time) {
    left.erase(action);
    if (auto known = pressed.extract(action)) time = std::min(time, known.mapped());
    // If the key mutes, always mute, even if the page has reported the key late or the clock is wrong.
    if (would_mute(action)) return apply(action, true);
    const auto now = unix_milliseconds();
    // `ignore_opening_until` can only be in the future if the computer's clock was set back after this time
    // was stored. Then the stored time is useless, so forget it.
    if (ignore_opening_until > now) ignore_opening_until = 0;
    if (silent_page == window || time <= ignore_opening_until) return;
    // The longest time (in ms) between a key press and the page's report of it. If the report comes later,
    // the key press does not open the microphone: the user no longer expects that, and has probably pressed
    // the key again. If other keys were pressed before this late report, they can only mute, too.
    constexpr std::int64_t too_late = 3000;
    if (now - time > too_late)
        ignore_opening_until = now;
    else
        apply(action, false);
}

bool SoundKeys::close_at_once(const std::string& action) {
    pressed.erase(action);
    if (!would_mute(action)) return false;
    apply(action, true);
    ignore_opening_until = unix_milliseconds();
    return true;
}

void SoundKeys::leave_to_page(const std::string& action, const std::string& window) {
    if (silent_page == window) {
        // A hung window shows an outdated state, so the user cannot see whether the microphone is open. To be
        // safe, keys in this window only mute.
        close_at_once(action);
        ignore_opening_until = unix_milliseconds();
        return;
    }
    pressed[action] = unix_milliseconds();
    if (!would_mute(action) || !left.insert(action).second || left.size() > 1) return;
    const auto wait = ++waits;
    ask_page(window, [this, wait] {
        if (wait == waits) left.clear();
    });
    tabs.runtime.spawn([this, wait, window]() -> Task<> {
        co_await tabs.runtime.sleep_for(patience);
        if (wait != waits || left.empty()) co_return Result<>();
        log_warning("[keys] the page in front is silent: its keys close the microphone without it");
        silent_page = window;
        for (auto& action : std::exchange(left, {})) close_at_once(action);
        // After a hang, the page counts as alive only when it has answered twice. It may still report keys
        // that the user pressed during the hang, as if they were new. Such late reports may arrive after its
        // first answer, but they always arrive before its second one.
        ask_page(window, [this, window] { ask_page(window, [this, window] { begin_page(window); }); });
        co_return Result<>();
    });
}

void SoundKeys::begin_page(const std::string& window) {
    if (silent_page != window) return;
    silent_page.clear();
    ignore_opening_until = unix_milliseconds();
}

}  // namespace kq
