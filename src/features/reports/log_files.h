#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace kq {

// The client's own logs, for who looks into them and for problem reports. All of these read files.

struct LogFileInfo {
    std::string name;
    std::uint64_t size = 0;
    std::int64_t modified = 0;  // Unix milliseconds
    bool current = false;       // this run of the program writes it
};

// Newest first. `current` is the file that this run writes.
std::vector<LogFileInfo> list_client_logs(const fs::path& folder, const fs::path& current);

// The end of a log as the pages show it: its last 4 MiB and at most `maxLines` lines of them.
Result<Json> read_client_log(const fs::path& folder, const Json& payload);

struct ReportLogFile {
    std::string name;
    std::string content;  // without what is nobody else's business
    bool operator==(const ReportLogFile&) const = default;
};

// What a problem report takes along: the newest logs that have more to say than how the program has started,
// and others when there are none.
std::vector<ReportLogFile> read_report_logs(const fs::path& folder, std::string_view home_folder);

}  // namespace kq
