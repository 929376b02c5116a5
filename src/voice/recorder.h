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

constexpr std::chrono::seconds longest_recording = std::chrono::minutes(30);  // what comes later is missing

// A take of the conversation, from both of its sides, which bring their parts on threads of their own. A
// device that is away brings nothing: silence stands for that time, so that what was said at once is heard at
// once.
class Recorder {
  public:
    using Time = std::chrono::steady_clock::time_point;

    explicit Recorder(std::function<void()> started = [] {}) : started(std::move(started)) {}

    void start();
    // Gives a WAV file, or nothing when there was only silence. Takes a while.
    std::vector<std::uint8_t> stop();
    bool is_running() const { return running; }

    // The frames that go out at the end of one; none = the user was silent.
    void add_said(std::span<const Frame> sent, Time now);
    void add_heard(std::span<const float, chunk_samples> chunk, Time now);  // allocates nothing

    // The next samples of the take, from this one on; none when there are no more that will stay as they are.
    std::vector<std::int16_t> samples_from(std::size_t first);

  private:
    struct Side {
        std::vector<std::int16_t> samples;
        std::size_t gap = 0, gap_end = 0;  // the last silence for what never came, and where it ends

        void clear();
        bool make_room(std::size_t count, std::size_t due);
        void close_gap(std::size_t due);
    };
    std::size_t due_at(Time now, std::size_t count);

    const std::function<void()> started;
    std::atomic<bool> running = false;
    std::mutex lock;
    std::optional<Time> beginning;  // of the first sample
    Side said, heard;
    bool is_repeated = false;  // what is heard now
};

}  // namespace kq
