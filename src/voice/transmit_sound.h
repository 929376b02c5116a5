#pragma once

#include <mutex>
#include <stop_token>
#include <vector>

#include "voice/microphone.h"

namespace kq {

// A sound that the others hear along with the user's voice, or in its place.
class TransmitSound {
  public:
    // Plays a sound to the others: mono, 48 kHz. Only one plays at a time: a new sound replaces the one
    // before. `stop` ends it early.
    void play(std::vector<float> samples, float gain, bool replaces_microphone, std::stop_token stop = {});
    void clear();
    bool is_playing() const;

    // Writes the next part of the sound to `part` and points `controls` to it. Does nothing if no sound
    // plays.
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
