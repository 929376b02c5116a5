#pragma once

#include "base/settings.h"
#include "ipc/events.h"
#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {

// The news in the status bar: a newer version of the program, then what the news service tells. It is fetched
// at the start, and again whenever a page asks for that.
void add_status_news(Router& router, Runtime& runtime, Events& events, Http http, const Services& services,
                     const fs::path& data_dir);

}  // namespace kq
