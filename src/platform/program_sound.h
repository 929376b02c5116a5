#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>

#include "base/result.h"

namespace kq {

// A running recording; it ends when it is destroyed, and its function is not called any more.
class ProgramSound {
  public:
    virtual ~ProgramSound() = default;
};

// What other programs play on this computer, and nothing of ours: pairs of left and right, 48,000 in a
// second, in blocks of 20 ms. They come without a gap, also while nothing plays. The function runs on a
// thread of the sound system and must not wait; the time says when the block has begun.
using SoundBlock = std::function<void(std::span<const float> samples, std::chrono::steady_clock::time_point)>;
Result<std::unique_ptr<ProgramSound>> record_programs(SoundBlock take);

}  // namespace kq
