#pragma once

#include "runtime/runtime.h"

namespace kq {

// Returns the beginning of the next second. All tasks that check something once a second use this time, so
// that the thread wakes up only once for all of them.
inline Time next_second(const Runtime& runtime) {
    return std::chrono::time_point_cast<seconds>(runtime.now()) + seconds(1);
}

}  // namespace kq
