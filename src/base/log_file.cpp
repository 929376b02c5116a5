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

constexpr std::size_t most_waiting = 2000;
// log messages are cut off after this many characters, because they can contain long texts from other people
constexpr std::size_t longest_text = 4000;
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
    // Each record must be a single line. Otherwise a text from outside could look like another record.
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
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        auto name = entry->path().filename().string();
        if (!name.starts_with("client-") || !name.ends_with(".log") || entry->path() == current) continue;
        std::error_code gone;
        if (entry->symlink_status(gone).type() != fs::file_type::regular) continue;
        if (auto time = entry->last_write_time(gone); !gone) files.emplace_back(time, entry->path());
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
    for (std::string& text : header(data_dir)) add(line_of(LogLevel::info, std::move(text)));
    set_log_sink([this](const LogRecord& record) { take(record); }, [this] { finish(); });
}

LogFile::~LogFile() {
    set_log_sink({});
    {
        std::lock_guard guard(lock);
        has_ended = true;
        changed.notify_all();
    }
    if (!writer.joinable()) return;
    writer.join();
    ::close(descriptor);
}

fs::path LogFile::path() const {
    std::lock_guard guard(lock);
    return file;
}

void LogFile::take(const LogRecord& record) {
    if (!filter.passes(record)) return;
    auto text = first_characters(record.message, longest_text);
    if (text.size() < record.message.size()) text += "…";
    if (!record.target.starts_with(own_target)) text = fmt::format("[{}] {}", record.target, text);
    auto line = line_of(record.level, std::move(text));
    if (copy_to_output) [[maybe_unused]]
        auto written = ::write(STDOUT_FILENO, line.data(), line.size());
    add(std::move(line));
}

void LogFile::add(std::string line) {
    std::lock_guard guard(lock);
    if (has_ended || waiting.size() == most_waiting) return;
    size += line.size();
    has_ended = size > largest_file;
    if (has_ended) line = line_of(LogLevel::warning, "log size cap reached — logging stopped");
    waiting.push_back(std::move(line));
    changed.notify_all();
}

void LogFile::open() {
    {
        std::lock_guard guard(lock);
        if (std::exchange(is_opened, true)) return;
    }
    std::error_code error;
    fs::create_directories(folder, error);
    auto now = std::time(nullptr);
    auto path = folder / fmt::format("client-{:%Y-%m-%d_%H-%M-%S}-{}.log", fmt::localtime(now), ::getpid());
    descriptor = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    {
        std::lock_guard guard(lock);
        if (descriptor < 0) {
            has_ended = true;
            waiting.clear();
            return;
        }
        file = path;
    }
    writer = std::thread([this] { write_lines(); });
    remove_old_files(folder, path);
}

void LogFile::write_lines() {
    pthread_setname_np(pthread_self(), "kq-log");
    std::unique_lock guard(lock);
    for (;;) {
        changed.wait(guard, [this] { return has_ended || !waiting.empty(); });
        if (waiting.empty()) return;
        const std::string& line = waiting.front();
        guard.unlock();
        [[maybe_unused]] auto written = ::write(descriptor, line.data(), line.size());
        guard.lock();
        waiting.pop_front();
        if (waiting.empty()) changed.notify_all();
    }
}

void LogFile::finish() {
    std::unique_lock guard(lock);
    if (file.empty()) return;
    changed.wait_for(guard, std::chrono::seconds(1), [this] { return waiting.empty(); });
}

}  // namespace kq
