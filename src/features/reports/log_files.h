#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace kq {

// Reads the program's own logs, for the window that shows them and for problem reports. All functions read
// files, so they block.

struct LogFileInfo {
    std::string name;
    std::uint64_t size = 0;
    std::int64_t modified = 0;  // Unix milliseconds
    bool current = false;       // the running program writes this log
};

// The program's logs, newest first. `current` is the file that this run writes.
std::vector<LogFileInfo> list_client_logs(const fs::path& folder, const fs::path& current);

// The end of a log as the pages show it: its last 4 MiB and at most `maxLines` lines of them.
Result<Json> read_client_log(const fs::path& folder, const Json& payload);

struct ReportLogFile {
    std::string name;
    std::string content;  // without private data, see redaction.h
    bool operator==(const ReportLogFile&) const = default;
};

// The newest logs, for a problem report. Very short logs contain little more than the start of the program,
// so they are used only if there are too few others.
std::vector<ReportLogFile> read_report_logs(const fs::path& folder, std::string_view home_folder);

}  // namespace kq
