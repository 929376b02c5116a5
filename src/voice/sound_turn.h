#pragma once

namespace kq {

// When a sound is played. Announcements of events are spoken one at a time.
enum class SoundTurn {
    beside,  // at once: it is no announcement
    next,    // after the other announcements; left out when that would be too late
    now,     // at once: it cuts the other announcements short
};

}  // namespace kq
