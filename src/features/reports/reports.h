#pragma once

#include "desktop/desktop.h"
#include "features/reports/report_form.h"
#include "ipc/router.h"

namespace kq {

// What the user can tell the maker, and the logs that go with it.
struct Reports {
    Runtime& runtime;
    Desktop& desktop;
    Http http;
    std::string site;  // empty = there is nobody to tell
    fs::path log_folder;
    std::function<fs::path()> current_log;  // the file that this run writes; any thread
};

// `reports` stays where it is for as long as the router is used.
void add_report_requests(Router& router, const Reports& reports);

}  // namespace kq
