#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "session/registry.h"

namespace kq {

// Keys that open or close the microphone and the loudspeakers. Our pages carry them out, as only they know
// when a key writes or chooses something. But they may hang, and silence does not wait for them: what a key
// closes is closed here, and a page that comes to it late changes nothing any more. Runtime thread only.
class SoundKeys {
  public:
    explicit SoundKeys(TabRegistry& tabs) : tabs(tabs) {}

    // Whether the page in a window is alive. Ours that are asked have less time to react.
    std::function<void(const std::string& window, std::function<void()> answered)> ask_page =
        [](auto&, auto answered) { answered(); };

    // A window's page carries out a key that was pressed at this time (ms, by the wall clock).
    void press(const std::string& action, const std::string& window, std::int64_t time);
    // The same by mouse. The page may have passed over the key before: that says nothing about the click.
    void click(const std::string& action, const std::string& window, std::int64_t time);
    // Pressed where no page of ours hears it. False = the rest is the main page's.
    bool close_at_once(const std::string& action);
    // Pressed where this window's page hears it, too, if it does not hang.
    void leave_to_page(const std::string& action, const std::string& window);

    // The page of a window is alive, or a new one: the one before it will not answer any more.
    void begin_page(const std::string& window);

    static constexpr milliseconds patience{250};

  private:
    bool closes(const std::string& action) const;
    void turn(const std::string& action, bool closes);

    TabRegistry& tabs;
    std::set<std::string> left;  // to a page that has not answered yet
    // When those were that a page has not come to yet: it does not know how long our windows have kept them.
    std::map<std::string, std::int64_t> pressed;
    std::uint64_t waits = 0;
    std::string silent_page;         // the window whose page was waited for in vain
    std::int64_t is_done_until = 0;  // whatever was pressed until then
};

}  // namespace kq
