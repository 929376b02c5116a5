#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <vector>

#include "voice/microphone.h"

namespace kq {

constexpr std::chrono::seconds longest_recording = std::chrono::minutes(30);  // what comes later is missing

// A take of the conversation, from both of its sides, which bring their parts on threads of their own.
class Recorder {
  public:
    explicit Recorder(std::function<void()> started = [] {}) : started(std::move(started)) {}

    void start();
    // Gives a WAV file, or nothing when there was only silence. Takes a while.
    std::vector<std::uint8_t> stop();
    bool is_running() const { return running; }

    // The frames that go out at the end of one; none = the user was silent.
    void add_said(std::span<const Frame> sent);
    void add_heard(std::span<const float, chunk_samples> chunk);  // allocates nothing

    // The next samples of the take, from this one on; none when there are no more that will stay as they are.
    std::vector<std::int16_t> samples_from(std::size_t first);

  private:
    const std::function<void()> started;
    std::atomic<bool> running = false;
    std::mutex lock;
    std::vector<std::int16_t> said, heard;
};

}  // namespace kq
