#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>

#include "base/result.h"

namespace kq {

// Receives stereo sound at 48 kHz in blocks of 20 ms, with left and right samples in turn, and the time at
// which the block begins. Runs on a thread of the sound system and must not wait.
using SoundBlock = std::function<void(std::span<const float> samples, std::chrono::steady_clock::time_point)>;

// Captures the sound of all other programs on this computer. The destructor ends the capture, and after that
// the callback is not called any more.
class ProgramSound {
  public:
    virtual ~ProgramSound() = default;
    // Begins to send blocks of sound to `take`. There are no gaps between the blocks: while no program plays
    // sound, they contain silence.
    virtual void start(SoundBlock take) = 0;
};

// Connects to the sound server. This may take some seconds if the server does not answer.
Result<std::unique_ptr<ProgramSound>> open_program_sound();

}  // namespace kq
