#pragma once

#include <cstdint>
#include <string>

namespace kq {

// A text that changes when the computer has slept, or when it reaches the network from another address. Then
// all connections should be checked at once. Calling this costs microseconds.
std::string line_state();

// How long the computer has slept since it was started.
std::int64_t seconds_slept();

// This computer's own IP address from which a packet to the address `far` would leave; "" if no route leads
// there. Nothing is sent.
std::string way_to(const std::string& far);

}  // namespace kq
