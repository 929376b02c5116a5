#pragma once

#include "base/files.h"
#include "desktop/desktop.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

// Answers the channels "identity:", "bookmarks:" and "contacts:". At the first start it also makes the user's
// first identity.
void add_profile_requests(Router& router, Runtime& runtime, Desktop& desktop, fs::path data_dir);

}  // namespace kq
