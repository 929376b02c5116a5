#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>

#include "base/result.h"

namespace kq {

// Gets stereo sound at 48 kHz, left and right samples in turn, in blocks of 20 ms, and the time at which the
// block began. Runs on a thread of the sound system and must not wait.
using SoundBlock = std::function<void(std::span<const float> samples, std::chrono::steady_clock::time_point)>;

// Captures what other programs play on this computer, without the sound of this program. It ends when it is
// destroyed; afterwards its function is not called any more.
class ProgramSound {
  public:
    virtual ~ProgramSound() = default;
    // From now on blocks come without a gap, also while nothing plays.
    virtual void start(SoundBlock take) = 0;
};

// Takes up to some seconds when the sound server does not answer.
Result<std::unique_ptr<ProgramSound>> open_program_sound();

}  // namespace kq
