#pragma once

#include <mutex>
#include <stop_token>
#include <vector>

#include "voice/microphone.h"

namespace kq {

// A sound file that others hear together with the user's voice, or instead of it.
class TransmitSound {
  public:
    // Plays a sound to the others, in mono at 48 kHz. A new sound replaces the previous one. `stop` ends it
    // early.
    void play(std::vector<float> samples, float gain, bool replaces_microphone, std::stop_token stop = {});
    void clear();
    bool is_playing() const;

    // If a sound is playing, writes its next part to `part` and makes `controls.sound` point to it, so that
    // others hear it. Otherwise does nothing.
    void add_to(TalkControls& controls, Frame& part);

  private:
    mutable std::mutex lock;
    std::vector<float> samples;  // empty = no sound plays
    std::size_t position = 0;
    float gain = 1;
    bool replaces_microphone = false;
    std::stop_token stop;
};

}  // namespace kq
