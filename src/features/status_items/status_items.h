#pragma once

#include "base/files.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

// Which items the status bar shows, as the user has chosen.
void add_status_items(Router& router, Runtime& runtime, Events& events, const fs::path& data_dir);

}  // namespace kq
