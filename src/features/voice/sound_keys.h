#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "session/registry.h"

namespace kq {

// Keys that mute and open the microphone and the loudspeakers. Our pages handle these keys, because only a
// page knows whether a key types text or selects something. But a page may hang, and muting must not wait for
// the page. Then the backend mutes at once, and the key has no further effect if the page handles it later.
// Runtime thread only.
class SoundKeys {
  public:
    explicit SoundKeys(TabRegistry& tabs) : tabs(tabs) {}

    // Asks the page in a window for an answer, and calls `answered` when the answer arrives. If one of our
    // own pages hangs and does not answer, the program detects this sooner than usual.
    std::function<void(const std::string& window, std::function<void()> answered)> ask_page =
        [](auto&, auto answered) { answered(); };

    // Called when the page in `window` handles a key that was pressed at `time` (Unix milliseconds).
    void press(const std::string& action, const std::string& window, std::int64_t time);
    // Like `press`, but for a mouse click. The user may have pressed the key for the same action shortly
    // before, and the page may not have handled that key yet. Then `press` would use the time of the key
    // press instead of the time of the click. So this function forgets the key press first.
    void click(const std::string& action, const std::string& window, std::int64_t time);
    // Call this for a key that none of our pages has received. If the key mutes, this function mutes at once
    // and returns true. If the key turns the microphone or the sound on, this function does nothing and
    // returns false: the main window's page has to handle the key.
    bool close_at_once(const std::string& action);
    // Call this for a key that the page in `window` has received, too. The page handles the key. Only if the
    // page hangs, this function mutes in its place.
    void leave_to_page(const std::string& action, const std::string& window);

    // Called when the page in a window answers again, or a new page has replaced the hung one.
    void begin_page(const std::string& window);

    static constexpr milliseconds patience{250};

  private:
    bool would_mute(const std::string& action) const;
    void apply(const std::string& action, bool mutes);

    TabRegistry& tabs;
    std::set<std::string> left;  // muting keys that a page has received but not handled yet
    // For each action, the time when the user pressed its key, until a page handles the key. A page that
    // hangs handles the key late, and reports a time that is later than the real one. The time stored here is
    // used instead.
    std::map<std::string, std::int64_t> pressed;
    std::uint64_t waits = 0;
    std::string silent_page;                // the window whose page hangs
    std::int64_t ignore_opening_until = 0;  // keys pressed before this time can only mute
};

}  // namespace kq
