#pragma once

#include "runtime/runtime.h"

namespace kq {

// The next full second. All tasks that look at something once a second wake up at this same moment, so that
// the thread wakes up only once.
inline Time next_second(const Runtime& runtime) {
    return std::chrono::time_point_cast<seconds>(runtime.now()) + seconds(1);
}

}  // namespace kq
