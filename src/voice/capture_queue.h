#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <span>
#include <vector>

#include "platform/audio.h"
#include "voice/sample_queue.h"

namespace kq {

// The microphone's sound on its way from the sound system's thread to the one that processes it.
//
// People are silent most of the day. After two seconds without anything of interest the queue lets its reader
// sleep, and keeps only the last moments, in which the next word may have begun.
class CaptureQueue {
  public:
    // Never allocates. `of_interest` is how loud a sample must be to matter: 0 = all do, infinity = none.
    // Returns what a `Record` callback returns.
    bool push(std::span<const float> samples, AudioFormat format, float of_interest);

    struct Sound {
        std::vector<float> samples;  // mono
        std::uint32_t rate = 48000;
        bool after_gap = false;  // some sound was left out between the last portion and this one
    };
    // Waits for at least 20 ms of sound and takes all there is; no samples when the time is up.
    void take(Sound& sound, std::chrono::milliseconds patience);
    void close();  // take() waits no more

    void clear();  // for a closed device: what comes next does not continue this sound

    std::size_t take_lost();  // how many samples have come too fast to be processed since the last call

  private:
    bool has_frame() const;

    std::mutex lock;
    std::condition_variable changed;
    SampleQueue queue{48000};
    // The recent peak of each channel. An audio interface has more channels than microphones: a channel with
    // less than a tenth of the loudest peak only hisses, and would make the voice quieter.
    std::array<float, 32> loudest{};
    std::uint32_t rate = 48000;
    std::size_t dull = 0;  // samples since the last one of interest
    bool resting = false, gap = false, closed = false;
    std::size_t lost = 0;
};

}  // namespace kq
