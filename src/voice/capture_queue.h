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

// Passes the microphone's sound from the sound system's thread to the thread that processes it.
//
// People are silent most of the day. After two seconds without relevant sound, the queue lets the reading
// thread sleep. It then stores only the last moments, in which the next word may have begun.
class CaptureQueue {
  public:
    // Adds sound without allocating memory. Samples are relevant if they are at least as loud as
    // `of_interest`: 0 = all samples are relevant, infinity = none.
    //
    // Returns false if there has been no relevant sound for five seconds. To save processor time, the caller
    // may then let the microphone deliver larger blocks.
    bool push(std::span<const float> samples, AudioFormat format, float of_interest);

    struct Sound {
        std::vector<float> samples;  // mono
        std::uint32_t rate = 48000;
        bool after_gap = false;  // the queue has dropped some sound between the previous block and this one
    };
    // Waits for at least 20 ms of sound and returns all sound in the queue. After a timeout it returns no
    // samples.
    void take(Sound& sound, std::chrono::milliseconds patience);
    void close();  // ends the waiting in take()

    // Deletes all sound. Call this when the microphone is closed, because its old sound must not be joined
    // with the sound of the next microphone.
    void clear();

    // returns how many samples were lost since the last call, because they arrived too fast
    std::size_t take_lost();

  private:
    bool has_frame() const;

    std::mutex lock;
    std::condition_variable changed;
    SampleQueue queue{48000};
    // The recent peak of each channel. An audio interface has more channels than microphones. A channel
    // without a microphone only contains noise, and would make the voice quieter in the mix. So channels with
    // less than a tenth of the loudest peak are left out.
    std::array<float, 32> loudest{};
    std::uint32_t rate = 48000;
    std::size_t dull = 0;  // how many samples in a row were softer than `of_interest`
    bool resting = false, gap = false, closed = false;
    std::size_t lost = 0;
};

}  // namespace kq
