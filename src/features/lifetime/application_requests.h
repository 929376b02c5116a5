#pragma once

#include "features/lifetime/connect_links.h"
#include "features/lifetime/quit.h"

namespace kq {

// The program as a whole: version, language, release notes, start at login, quitting, connect links.
// `browser_version` is that of the engine that shows the pages.
void add_application_requests(Router& router, Windows& windows, Quit& quit, ConnectLinks& links,
                              std::string browser_version);

bool starts_hidden(const fs::path& data_dir);  // whether a start at login stays in the tray; reads a file
std::string release_notes(std::string_view language);  // in German or English

}  // namespace kq
