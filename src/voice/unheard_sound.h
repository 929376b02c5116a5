#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

namespace kq {

// While a loudspeaker is changed, or away, the others talk on. Nobody asks for what they say then, and it
// would be missing in a recording: this tells how much of it the recording has to ask for itself.
class UnheardSound {
  public:
    using Time = std::chrono::steady_clock::time_point;
    static constexpr std::chrono::milliseconds chunk{10};
    // Nothing is lost in this time: as much of each talker is kept in store.
    static constexpr std::chrono::milliseconds patience{250};

    void loudspeaker_asks(Time now) { asked = now; }  // any thread

    // How many chunks since the last call. Always from the same thread.
    int take(bool is_recording, Time now) {
        // Whoever was held up himself knows nothing about the loudspeaker.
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
