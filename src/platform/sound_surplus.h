#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>

namespace kq {

// A buffer holds back some sound, in case the next comes late. This class finds how much of that was never
// needed and only delays what follows. It counts samples, left and right in turn.
class SoundSurplus {
  public:
    explicit SoundSurplus(int turns_a_second) : turns_a_second(turns_a_second) {}

    // Call this each time after sound was taken from the buffer, with the number of samples left in it.
    // Returns how many of them may be dropped.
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
    static constexpr std::size_t always_left = 2 * 480;  // 10 ms

    int turns_a_second;
    int turns = 0, turns_to_look_at = turns_a_second / 2;
    std::size_t least = std::numeric_limits<std::size_t>::max();
};

}  // namespace kq
