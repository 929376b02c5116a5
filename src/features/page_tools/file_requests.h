#pragma once

#include "desktop/desktop.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {

std::vector<FileFilter> read_file_filters(const Json& payload);  // reads the member "filters" of a request
// The path of one of the user's folders: "documents", "downloads" or "temp". Any other name gives the home
// folder.
std::string user_folder(const std::string& name);

// Adds the requests of pages about the user's own files: dialogs for files and folders, and writing a file.
void add_file_requests(Router& router, Runtime& runtime, Desktop& desktop);

}  // namespace kq
