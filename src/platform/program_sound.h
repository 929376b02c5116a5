#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>

#include "base/result.h"

namespace kq {

// Pairs of left and right, 48,000 in a second, in blocks of 20 ms. Runs on a thread of the sound system and
// must not wait; the time says when the block has begun.
using SoundBlock = std::function<void(std::span<const float> samples, std::chrono::steady_clock::time_point)>;

// What other programs play on this computer, and nothing of ours. It ends when it is destroyed; afterwards
// its function is not called any more.
class ProgramSound {
  public:
    virtual ~ProgramSound() = default;
    // From now on blocks come without a gap, also while nothing plays.
    virtual void start(SoundBlock take) = 0;
};

// Takes up to some seconds when the sound server does not answer.
Result<std::unique_ptr<ProgramSound>> open_program_sound();

}  // namespace kq
