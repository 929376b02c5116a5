#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "voice/microphone.h"

namespace kq {

// A recording ends at this length. Later sound is not recorded.
constexpr std::chrono::seconds longest_recording = std::chrono::minutes(30);

// Records both sides of the conversation, what the user says and what they hear. Each side adds its sound on
// a thread of its own. While a device is missing, silence is recorded for its side, so that both stay in
// step.
class Recorder {
  public:
    using Time = std::chrono::steady_clock::time_point;

    explicit Recorder(std::function<void()> started = [] {}) : started(std::move(started)) {}

    void start();
    // Gives a WAV file, or nothing when there was only silence. Takes a while.
    std::vector<std::uint8_t> stop();
    bool is_running() const { return running; }

    // To be called for each frame of the microphone, with all frames that are sent at its end; none = the
    // user was silent.
    void add_said(std::span<const Frame> sent, Time now);
    void add_heard(std::span<const float, chunk_samples> chunk, Time now);  // allocates nothing

    // The recording from sample `first` on, as far as it will not change any more. At most ten seconds at a
    // time.
    std::vector<std::int16_t> samples_from(std::size_t first);

  private:
    struct Side {
        std::vector<std::int16_t> samples;
        // Length and end of the last silence that was filled in for missing sound.
        std::size_t gap = 0, gap_end = 0;

        void clear();
        bool make_room(std::size_t count, std::size_t due);
        void close_gap(std::size_t due);
    };
    std::size_t due_at(Time now, std::size_t count);

    const std::function<void()> started;
    std::atomic<bool> running = false;
    std::mutex lock;
    std::optional<Time> beginning;  // when the first sample was recorded
    Side said, heard;
    bool is_repeated = false;  // the loudspeaker plays a time that is already recorded
};

}  // namespace kq
