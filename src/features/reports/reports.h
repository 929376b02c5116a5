#pragma once

#include "desktop/desktop.h"
#include "features/reports/report_form.h"
#include "ipc/router.h"

namespace kq {

// This feature sends problem reports and feature requests to the program's maker, and shows the logs.
// `Reports` contains what the feature needs from the rest of the program.
struct Reports {
    Runtime& runtime;
    Desktop& desktop;
    Http http;
    std::string site;  // address of the maker's site; empty = there is none
    fs::path log_folder;
    std::function<fs::path()> current_log;  // the file that this run writes; any thread
};

// The request handlers refer to `reports`, so it must exist as long as the router is used.
void add_report_requests(Router& router, const Reports& reports);

}  // namespace kq
