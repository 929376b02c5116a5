#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>

namespace kq {

// A buffer holds some sound in reserve, in case the next sound arrives late. But a reserve that is never
// needed only causes a delay. This class calculates how much of the reserve can be dropped. All numbers are
// samples, and left and right samples count separately.
class SoundSurplus {
  public:
    explicit SoundSurplus(int turns_a_second) : turns_a_second(turns_a_second) {}

    // Call this each time after taking sound from the buffer. `left` is how many samples are still in it.
    // Returns how many of them can be dropped.
    std::size_t after_turn(std::size_t left) {
        least = std::min(least, left);
        if (++turns < turns_to_look_at) return 0;
        std::size_t surplus = least > 2 * always_left ? least - always_left : 0;
        turns = 0;
        turns_to_look_at = 5 * turns_a_second;
        least = std::numeric_limits<std::size_t>::max();
        return surplus & ~std::size_t(1);
    }
    void begin_again() { *this = SoundSurplus(turns_a_second); }

  private:
    static constexpr std::size_t always_left = 2 * 480;  // this much sound always stays in the buffer: 10 ms

    int turns_a_second;
    int turns = 0, turns_to_look_at = turns_a_second / 2;
    std::size_t least = std::numeric_limits<std::size_t>::max();
};

}  // namespace kq
