#pragma once

#include <cerrno>
#include <system_error>

#include "base/result.h"

namespace kq {

// Why a call to the system has failed, in its own words.
inline std::unexpected<Error> system_error(int code = errno) {
    return fail(std::generic_category().message(code));
}

}  // namespace kq
