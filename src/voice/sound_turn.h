#pragma once

namespace kq {

// Whether a new sound is played at once, or waits for the end of other spoken announcements. Announcements
// must not overlap.
enum class SoundTurn {
    beside,  // at once, because it is not an announcement
    next,    // after the other announcements, or not at all if it would be too late
    now,     // at once, and stops the other announcements
};

}  // namespace kq
