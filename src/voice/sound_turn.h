#pragma once

namespace kq {

// When a sound is played. Spoken announcements must not overlap.
enum class SoundTurn {
    beside,  // at once, because it is not an announcement
    next,    // after the other announcements, or not at all if it would be too late
    now,     // at once, and stops the other announcements
};

}  // namespace kq
