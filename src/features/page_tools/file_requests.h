#pragma once

#include "desktop/desktop.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

std::vector<FileFilter> read_file_filters(const Json& payload);  // its member "filters"
// "documents", "downloads" or "temp"; the home folder for all other names
std::string user_folder(const std::string& name);

// Adds the requests of pages about the user's own files: dialogs for files and folders, and writing a file.
void add_file_requests(Router& router, Runtime& runtime, Desktop& desktop);

}  // namespace kq
