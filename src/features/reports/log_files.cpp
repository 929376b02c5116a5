/*
 * Lists the log files in a folder, reads the end of one for a page, and picks a few for a problem
 * report. Listing and picking start from the same scan of the folder, which yields regular files
 * only, and then filter by name. Reading takes a name from a page, so it checks the name and then
 * the resolved path before it opens the file. Logs for a report pass through redaction and then
 * shortening, in this order.
 */
#include "features/reports/log_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <tuple>

#include "base/system_error.h"
#include "base/text.h"
#include "features/reports/redaction.h"

namespace kq {
namespace {

constexpr std::int64_t most_read = 4 << 20;
constexpr std::size_t usual_lines = 2000, most_lines = 20'000;
constexpr std::uint64_t telling_size = 2048;  // a smaller log has little more than its header
constexpr std::size_t most_reported = 2;
constexpr std::uint64_t largest_log = 32 << 20;

// Accepts "client-1.log" and "Client.LOG". Refuses names with a slash, a leading dot or two dots
// in a row, so a name cannot lead to another folder.
bool is_log_name(std::string_view name) {
    constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._";
    return !name.empty() && name.size() <= 200 && name.find_first_not_of(allowed) == name.npos &&
           !name.starts_with('.') && !name.contains("..") && ascii_lower(name).ends_with(".log");
}

// The files in a folder, newest first. Symlinks are skipped, because they may lead to files that are no logs.
std::vector<LogFileInfo> regular_files(const fs::path& folder) {
    std::vector<LogFileInfo> files;
    std::error_code error;
    // An error ends the loop without a report: a missing folder gives an empty list, and a later
    // error gives the files found so far.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        struct stat status;
        if (lstat(entry->path().c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
        // For example, 12 s and 345,678,901 ns give 12,345 ms. Times before 1970 become 0 below.
        auto milliseconds = std::int64_t(status.st_mtim.tv_sec) * 1000 + status.st_mtim.tv_nsec / 1'000'000;
        files.push_back({entry->path().filename().string(), std::uint64_t(status.st_size),
                         std::max<std::int64_t>(milliseconds, 0)});
    }
    // The name decides between files with the same time, so their order does not change from call
    // to call.
    std::ranges::sort(files, std::greater<>(),
                      [](auto& file) { return std::tuple(file.modified, file.name); });
    return files;
}

}  // namespace

std::vector<LogFileInfo> list_client_logs(const fs::path& folder, const fs::path& current) {
    auto files = regular_files(folder);
    std::erase_if(files, [](auto& file) { return !is_log_name(file.name); });
    for (LogFileInfo& file : files) file.current = file.name == current.filename();
    return files;
}

Result<Json> read_client_log(const fs::path& folder, const Json& payload) {
    std::string name(trim(text_at(payload, "name")));
    const Json* wanted = member(payload, "maxLines");
    std::size_t limit = usual_lines;
    // 0 becomes 1 and 50,000 becomes 20,000. A negative number, a fraction or a text is ignored,
    // and the usual limit applies.
    if (wanted && wanted->is_number_integer() && *wanted >= 0)
        limit = std::clamp<std::uint64_t>(wanted->get<std::uint64_t>(), 1, most_lines);
    if (!is_log_name(name)) return fail("failure.fileName");

    std::error_code error;
    // Both paths are resolved before they are compared. A link that leads out of the log folder
    // then shows another parent folder and is refused.
    fs::path home = fs::canonical(folder, error);
    if (error) return fail("Log-Ordner nicht gefunden");
    fs::path path = fs::canonical(home / name, error);
    if (error) return fail("Log-Datei nicht gefunden");
    if (path.parent_path() != home || !fs::is_regular_file(path, error))
        return fail("Log-Datei liegt nicht im Log-Ordner");

    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) return system_error();
    // The file was opened at its end, so the position is its size. A file of 5 MiB is read from 1
    // MiB on.
    const std::int64_t size = file.tellg(), start = std::max<std::int64_t>(size - most_read, 0);
    std::string bytes(std::size_t(size - start), '\0');
    file.seekg(start);
    file.read(bytes.data(), std::streamsize(bytes.size()));
    if (file.bad()) return system_error();
    bytes.resize(std::size_t(file.gcount()));

    // `lines` holds views into this string, so it must stay alive and unchanged until the text is
    // put together.
    const std::string decoded = valid_text(std::move(bytes));
    auto lines = split(decoded, '\n');
    // A newline at the end of the file leaves an empty last piece, which is not a line. After
    // this, `lines` can be empty.
    if (lines.back().empty()) lines.pop_back();
    for (std::string_view& line : lines)
        if (line.ends_with('\r')) line.remove_suffix(1);
    bool truncated = start > 0 && !lines.empty();
    std::size_t first = truncated;  // skips the first line if its beginning was cut off
    // With 2500 lines and a limit of 2000, `first` becomes 500. The subtraction cannot go below
    // zero, because `first` is 1 only if there is a line.
    if (lines.size() - first > limit) {
        first = lines.size() - limit;
        truncated = true;
    }
    std::string text;
    for (std::size_t i = first; i < lines.size(); ++i) {
        if (i > first) text += '\n';
        text += lines[i];
    }
    auto count = text.empty() ? 0 : std::ranges::count(text, '\n') + !text.ends_with('\n');
    // "size" is the size of the whole file, not of the returned text.
    return Json{{"name", name}, {"text", text}, {"lines", count}, {"truncated", truncated}, {"size", size}};
}

std::vector<ReportLogFile> read_report_logs(const fs::path& folder, std::string_view home_folder) {
    auto files = regular_files(folder);
    std::erase_if(files, [](auto& file) {
        return file.size == 0 || !file.name.starts_with("client-") || !file.name.ends_with(".log");
    });
    // Logs of at least `telling_size` come first, then the newest. With sizes 500 (newest), 9000
    // and 4000, the two large ones are taken; with only one large log, a small one fills the
    // second place.
    std::ranges::sort(files, std::greater<>(), [](auto& file) {
        return std::tuple(file.size >= telling_size, file.modified, file.name);
    });
    if (files.size() > most_reported) files.resize(most_reported);

    // One context for all logs, so that a server has the same label in each of them.
    RedactionContext context = new_redaction_context(home_folder);
    std::vector<ReportLogFile> logs;
    for (const LogFileInfo& file : files) {
        auto text = valid_text(read_file(folder / file.name, largest_log).value_or(""));
        // Redaction must see the whole log: it drops lines that continue a removed entry, and
        // after shortening the start of that entry could be gone. A log that cannot be read stays
        // in the report with empty content.
        logs.push_back({valid_text(file.name), shorten_log_for_report(redact_log_text(text, context))});
    }
    return logs;
}

}  // namespace kq
