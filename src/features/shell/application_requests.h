#pragma once

#include "features/shell/connect_links.h"
#include "features/shell/quit.h"

namespace kq {

// The program as a whole: version, language, release notes, start at login, quitting, connect links.
// `browser_version` is that of the engine that shows the pages.
void add_application_requests(Router& router, Windows& windows, Quit& quit, ConnectLinks& links,
                              std::string browser_version);

std::vector<FileFilter> read_file_filters(const Json& payload);  // its member "filters"
std::string user_folder(const std::string& name);  // "documents", "downloads", "temp"; all else is his home

// The user's own files: dialogs, folders, writing.
void add_file_requests(Router& router, Runtime& runtime, Desktop& desktop);

bool starts_hidden(const fs::path& data_dir);  // whether a start at login stays in the tray; reads a file
std::string release_notes(std::string_view language);  // in German or English

}  // namespace kq
