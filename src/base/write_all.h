#pragma once

#include <unistd.h>

#include <string_view>

#include "base/system_error.h"

namespace kq {

// Writes all bytes. The system may accept only a part of them in each step.
inline Result<> write_all(int file, std::string_view bytes) {
    while (!bytes.empty()) {
        auto count = ::write(file, bytes.data(), bytes.size());
        if (count >= 0)
            bytes.remove_prefix(std::size_t(count));
        else if (errno != EINTR)
            return system_error();
    }
    return {};
}

}  // namespace kq
