#pragma once

#include <cstdint>
#include <string>

namespace kq {

// The messages that the server sends to everybody who connects. Each tab stores its own.
struct Greeting {
    std::string welcome_message;
    std::string host_message;
    // what to do with the host message: 0 = nothing, 1 = show it, 2 = the user must confirm it, 3 = show it
    // and disconnect the user
    std::int64_t host_message_mode = 0;
};

}  // namespace kq
