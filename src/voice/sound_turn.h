#pragma once

namespace kq {

// How a sound stands to the words about what happens, of which never two are said at once.
enum class SoundTurn {
    beside,  // is none of them
    next,    // waits until the last one is said; left out when that would be too late
    now,     // cuts the others short
};

}  // namespace kq
