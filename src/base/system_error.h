#pragma once

#include <cerrno>
#include <system_error>

#include "base/result.h"

namespace kq {

// Why a call to the system has failed. Callers read the system's own words; what happens to users is worded
// for them.
inline std::unexpected<Error> system_error(int code = errno) {
    switch (code) {
        case ENOSPC:
            return fail("failure.systemFull");
        case EACCES:
            return fail("failure.systemDenied");
        case ENOENT:
            return fail("failure.systemMissing");
        case EROFS:
            return fail("failure.systemReadOnly");
        case EDQUOT:
            return fail("failure.systemQuota");
        case EIO:
        case ENODEV:
        case ENXIO:
        case EXDEV:  // another disk in its place
            return fail("failure.systemGone");
        default:
            return fail(std::generic_category().message(code));
    }
}

}  // namespace kq
