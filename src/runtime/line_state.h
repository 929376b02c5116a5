#pragma once

#include <cstdint>
#include <string>

namespace kq {

// Changes when the machine has slept, or when its way into the network has become another: the moment to look
// after connections at once. Asking costs microseconds.
std::string line_state();

// Since the machine was started.
std::int64_t seconds_slept();

// The address of ours from which a packet to a far one would leave; "" where no way leads there. Nothing is
// sent.
std::string way_to(const std::string& far);

}  // namespace kq
