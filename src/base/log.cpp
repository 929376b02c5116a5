#include "base/log.h"

#include <iostream>
#include <memory>
#include <mutex>
#include <string>

namespace kq {
namespace {

std::mutex sink_lock;
std::shared_ptr<const std::function<void(const LogRecord&)>> current_sink;

}  // namespace

void set_log_sink(std::function<void(const LogRecord&)> sink) {
    auto next =
        sink ? std::make_shared<const std::function<void(const LogRecord&)>>(std::move(sink)) : nullptr;
    std::lock_guard lock(sink_lock);
    current_sink = std::move(next);
}

void log_record(const LogRecord& record) {
    std::shared_ptr<const std::function<void(const LogRecord&)>> sink;
    {
        std::lock_guard lock(sink_lock);
        sink = current_sink;
    }
    if (sink)
        (*sink)(record);
    else if (record.level >= LogLevel::warning)
        std::cerr << std::string(record.message) + "\n";
}

}  // namespace kq
