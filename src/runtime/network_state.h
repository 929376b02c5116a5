#pragma once

#include <cstdint>
#include <string>

namespace kq {

// Returns a text that changes if the computer has slept, or uses another IP address in the network. All
// connections should then be checked at once. A call takes only microseconds.
std::string network_state();

// Returns how many seconds the computer has slept since it was started.
std::int64_t seconds_slept();

// Returns this computer's own IP address for packets to the address `far`, or "" if `far` cannot be reached.
// Sends nothing.
std::string source_address_for(const std::string& far);

}  // namespace kq
