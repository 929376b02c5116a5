#pragma once

#include <cerrno>
#include <system_error>

#include "base/result.h"

namespace kq {

// Returns the error of a failed system call. The most common errors have texts for users in locales/. For all
// others, the system's own text is used.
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
        case EXDEV:  // another disk is mounted there now
            return fail("failure.systemGone");
        default:
            return fail(std::generic_category().message(code));
    }
}

}  // namespace kq
