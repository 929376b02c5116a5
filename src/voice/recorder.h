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

// A recording has at most this length. Sound after that is not recorded.
constexpr std::chrono::seconds longest_recording = std::chrono::minutes(30);

// Records both sides of a conversation: what the user says and what they hear. Each side adds its sound in
// its own thread. If a device is missing, its side gets silence, so that both sides have the same length.
class Recorder {
  public:
    using Time = std::chrono::steady_clock::time_point;

    explicit Recorder(std::function<void()> started = [] {}) : started(std::move(started)) {}

    void start();
    // Returns a WAV file, or nothing if the recording contains only silence. Takes some time.
    std::vector<std::uint8_t> stop();
    bool is_running() const { return running; }

    // Call this for each frame of the microphone. `sent` contains the frames that were sent when this frame
    // was complete: none if the user was silent, and several if earlier frames were held back until now.
    void add_said(std::span<const Frame> sent, Time now);
    void add_heard(std::span<const float, chunk_samples> chunk, Time now);  // allocates no memory

    // Returns the recording from sample `first` on, but at most ten seconds, and only the part that will not
    // change any more.
    std::vector<std::int16_t> samples_from(std::size_t first);

  private:
    struct Side {
        std::vector<std::int16_t> samples;
        // The last silence that was recorded in place of missing sound: its length, and the position of its
        // end in the track. Both are numbers of samples.
        std::size_t gap = 0, gap_end = 0;

        void clear();
        bool make_room(std::size_t count, std::size_t due);
        void close_gap(std::size_t due);
    };
    std::size_t due_at(Time now, std::size_t count);

    const std::function<void()> started;
    std::atomic<bool> running = false;
    std::mutex lock;
    std::optional<Time> beginning;  // time of the first recorded sample
    Side said, heard;
    bool is_repeated = false;  // `add_heard` leaves out new blocks, because their time is already recorded
};

}  // namespace kq
