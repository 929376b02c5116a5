#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

namespace kq {

// The program mixes the voices of other people only when the loudspeaker requests sound. If the loudspeaker
// is missing or is being changed, a recording would miss these voices. So the recorder must then request the
// sound itself. This class calculates how many blocks of sound it must request.
class UnheardSound {
  public:
    using Time = std::chrono::steady_clock::time_point;
    static constexpr std::chrono::milliseconds chunk{10};
    // If the loudspeaker has requested sound within this time, the recorder requests none. No sound is lost
    // meanwhile, because each talker's sound is buffered.
    static constexpr std::chrono::milliseconds patience{250};

    void loudspeaker_asks(Time now) { asked = now; }  // may be called on any thread

    // Returns how many blocks the recorder must request now. Always call this on the same thread.
    int take(bool is_recording, Time now) {
        // If this function was not called for a while, its thread was blocked, and perhaps the loudspeaker's
        // thread was, too. The loudspeaker may then still request the sound late. So wait for the loudspeaker
        // once more, before the recorder requests the sound itself.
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
