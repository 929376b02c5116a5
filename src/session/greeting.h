#pragma once

#include <cstdint>
#include <string>

namespace kq {

// What the server tells everybody who connects. Kept in the tab.
struct Greeting {
    std::string welcome_message;
    std::string host_message;
    std::int64_t host_message_mode = 0;  // 0 none, 1 shown, 2 to be confirmed, 3 also disconnects the user
};

}  // namespace kq
