#pragma once

#include <string>

namespace kq {

// Changes when the machine has slept, or when its way into the network has become another: the moment to look
// after connections at once. Asking costs microseconds.
std::string line_state();

}  // namespace kq
