#pragma once

#include <functional>
#include <string_view>

namespace kq {

enum class LogLevel { debug, info, warning, error };

struct LogRecord {
    LogLevel level;
    std::string_view target;   // the part of the program that logs, like "talvori_kq::ipc"
    std::string_view message;  // begins with its topic in brackets, like "[audio] device lost"
};

void log_record(const LogRecord& record);

inline void log_debug(std::string_view message) {
    log_record({LogLevel::debug, "talvori_kq", message});
}
inline void log_info(std::string_view message) {
    log_record({LogLevel::info, "talvori_kq", message});
}
inline void log_warning(std::string_view message) {
    log_record({LogLevel::warning, "talvori_kq", message});
}
inline void log_error(std::string_view message) {
    log_record({LogLevel::error, "talvori_kq", message});
}

// Sets the function that receives all log records. It must be thread-safe. Until it is set, warnings and
// errors are printed to the standard error stream.
void set_log_sink(std::function<void(const LogRecord&)> sink, std::function<void()> finish = {});

// Call this before the process ends. It waits up to a second until all records have been written.
void finish_log();

}  // namespace kq
