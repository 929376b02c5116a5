#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

namespace kq {

// While a loudspeaker is changed, or missing, the others talk on. No device asks for that sound, and a
// recording would lack it. This class tells how much of it the recording has to ask for itself.
class UnheardSound {
  public:
    using Time = std::chrono::steady_clock::time_point;
    static constexpr std::chrono::milliseconds chunk{10};
    // The loudspeaker can pause for this long without a loss, because as much sound of each talker is
    // buffered.
    static constexpr std::chrono::milliseconds patience{250};

    void loudspeaker_asks(Time now) { asked = now; }  // may be called on any thread

    // How many chunks the recording has to ask for now. Must always be called on the same thread.
    int take(bool is_recording, Time now) {
        // If this thread was held up, the loudspeaker may have been held up, too: begin anew.
        bool was_held_up = now - std::exchange(last_call, now) > patience;
        if (!std::exchange(was_recording, is_recording) || was_held_up) from = until = now;
        if (!is_recording || now - std::max(from, asked.load()) < patience) return 0;
        until = std::max(until, asked.load());
        auto chunks = (now - until) / chunk;
        until += chunks * chunk;
        return int(chunks);
    }

  private:
    std::atomic<Time> asked{};
    bool was_recording = false;
    Time last_call, from, until;
};

}  // namespace kq
