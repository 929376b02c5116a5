#pragma once

#include "runtime/runtime.h"

namespace kq {

// Whoever looks at something once a second does so at the same moment as all others: then the thread wakes up
// once for all of them.
inline Time next_second(const Runtime& runtime) {
    return std::chrono::time_point_cast<seconds>(runtime.now()) + seconds(1);
}

}  // namespace kq
