#pragma once

#include "desktop/desktop.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

std::vector<FileFilter> read_file_filters(const Json& payload);  // its member "filters"
std::string user_folder(const std::string& name);  // "documents", "downloads", "temp"; all else is his home

// The user's own files: dialogs, folders, writing.
void add_file_requests(Router& router, Runtime& runtime, Desktop& desktop);

}  // namespace kq
