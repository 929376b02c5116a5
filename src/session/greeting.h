#pragma once

#include <cstdint>
#include <string>

namespace kq {

// The messages that the server sends to everybody who connects. Each tab stores its own.
struct Greeting {
    std::string welcome_message;
    std::string host_message;
    // 0 = none, 1 = shown, 2 = the user must confirm it, 3 = it also disconnects the user
    std::int64_t host_message_mode = 0;
};

}  // namespace kq
