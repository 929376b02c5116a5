#include "base/log_file.h"

#include <fcntl.h>
#include <fmt/chrono.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/build_info.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::size_t most_pending = 2000;
constexpr std::size_t longest_text = 4000;  // others may have chosen it
constexpr std::uint64_t largest_file = 20 << 20;
constexpr std::size_t older_files = 9;
constexpr std::string_view own_target = "talvori_kq";

constexpr std::pair<std::string_view, LogLevel> level_names[] = {{"trace", LogLevel::debug},
                                                                 {"debug", LogLevel::debug},
                                                                 {"info", LogLevel::info},
                                                                 {"warn", LogLevel::warning},
                                                                 {"error", LogLevel::error}};

std::string line_of(LogLevel level, std::string text) {
    constexpr std::string_view names[] = {"DEBUG", "INFO", "WARN", "ERROR"};
    auto now = std::chrono::system_clock::now();
    auto part = std::chrono::floor<std::chrono::milliseconds>(now).time_since_epoch().count() % 1000;
    // One record, one line: texts from outside cannot pretend to be records of their own.
    replace_all(text, "\r", "");
    replace_all(text, "\n", " | ");
    return fmt::format("[{:%Y-%m-%d %H:%M:%S}.{:03}] [{}] {}\n",
                       fmt::localtime(std::chrono::system_clock::to_time_t(now)), part, names[int(level)],
                       text);
}

std::vector<std::string> header(const fs::path& data_dir) {
    utsname system{};
    ::uname(&system);
    std::vector<std::string> lines{
        fmt::format("{} client log — version {}", product_name, client_version),
        fmt::format("Qt {} / linux {} ({})", qVersion(), system.machine, system.release),
    };
    auto hwid = text_at(read_json_file(data_dir, "settings.json"), "hwid");
    if (!hwid.empty()) {
        auto digest = QCryptographicHash::hash(QByteArray::fromStdString(hwid), QCryptographicHash::Sha256);
        lines.push_back(fmt::format("hwid fingerprint {} (per-install; hwid is sent to servers on connect)",
                                    digest.first(4).toHex().toStdString()));
    }
    return lines;
}

void remove_old_files(const fs::path& folder, const fs::path& current) {
    std::vector<std::pair<fs::file_time_type, fs::path>> files;
    std::error_code error;
    for (auto& entry : fs::directory_iterator(folder, error)) {
        auto name = entry.path().filename().string();
        if (!name.starts_with("client-") || !name.ends_with(".log") || entry.path() == current) continue;
        if (entry.symlink_status(error).type() != fs::file_type::regular) continue;
        if (auto time = entry.last_write_time(error); !error) files.emplace_back(time, entry.path());
    }
    std::ranges::sort(files, std::greater<>(), [](auto& file) { return file.first; });
    for (std::size_t i = older_files; i < files.size(); ++i) fs::remove(files[i].second, error);
}

}  // namespace

LogFilter::LogFilter(std::string_view directives) {
    for (std::string_view directive : split(directives, ',')) {
        auto equals = directive.find('=');
        auto target = equals == directive.npos ? "" : trim(directive.substr(0, equals));
        auto name = ascii_lower(trim(equals == directive.npos ? directive : directive.substr(equals + 1)));
        auto level = std::ranges::find(level_names, name, [](auto& each) { return each.first; });
        if (level == std::end(level_names)) {
            levels.clear();
            break;
        }
        levels.emplace_back(target, level->second);
    }
    if (levels.empty()) levels.emplace_back("", LogLevel::info);
    std::ranges::sort(levels, std::greater<>(), [](auto& each) { return each.first.size(); });
}

bool LogFilter::passes(const LogRecord& record) const {
    for (auto& [target, level] : levels)
        if (record.target.starts_with(target)) return record.level >= level;
    return false;
}

LogFile::LogFile(const fs::path& data_dir, bool copy_to_output_)
    : folder(data_dir / "logs"),
      copy_to_output(copy_to_output_),
      filter(std::getenv("TALVORI_KQ_LOG") ? std::getenv("TALVORI_KQ_LOG") : "info") {
    for (std::string& text : header(data_dir)) write_line(line_of(LogLevel::info, std::move(text)));
    set_log_sink([this](const LogRecord& record) { write(record); });
}

LogFile::~LogFile() {
    set_log_sink({});
    std::lock_guard guard(lock);
    if (descriptor >= 0) ::close(descriptor);
}

fs::path LogFile::path() const {
    std::lock_guard guard(lock);
    return file;
}

void LogFile::write(const LogRecord& record) {
    if (!filter.passes(record)) return;
    auto text = first_characters(record.message, longest_text);
    if (text.size() < record.message.size()) text += "…";
    if (!record.target.starts_with(own_target)) text = fmt::format("[{}] {}", record.target, text);
    auto line = line_of(record.level, std::move(text));
    if (copy_to_output) [[maybe_unused]]
        auto written = ::write(STDOUT_FILENO, line.data(), line.size());
    if (std::unique_lock guard(lock, std::try_to_lock); guard) write_line(std::move(line));
}

void LogFile::write_line(std::string line) {
    if (state == waiting && pending.size() < most_pending) pending.push_back(std::move(line));
    if (state != writing) return;
    size += line.size();
    if (size > largest_file) {
        line = line_of(LogLevel::warning, "log size cap reached — logging stopped");
        state = ended;
    }
    [[maybe_unused]] auto written = ::write(descriptor, line.data(), line.size());
}

void LogFile::open() {
    {
        std::lock_guard guard(lock);
        if (state != waiting) return;
        state = ended;
        std::error_code error;
        fs::create_directories(folder, error);
        auto now = std::time(nullptr);
        auto path =
            folder / fmt::format("client-{:%Y-%m-%d_%H-%M-%S}-{}.log", fmt::localtime(now), ::getpid());
        descriptor = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
        auto lines = std::exchange(pending, {});
        if (descriptor < 0) return;
        file = path;
        state = writing;
        for (std::string& line : lines) write_line(std::move(line));
    }
    remove_old_files(folder, file);
}

}  // namespace kq
