#include "base/log.h"

#include <iostream>
#include <memory>
#include <mutex>
#include <string>

namespace kq {
namespace {

struct Sink {
    std::function<void(const LogRecord&)> take;
    std::function<void()> finish;
};

std::mutex sink_lock;
std::shared_ptr<const Sink> current_sink;

std::shared_ptr<const Sink> sink_now() {
    std::lock_guard lock(sink_lock);
    return current_sink;
}

}  // namespace

void set_log_sink(std::function<void(const LogRecord&)> sink, std::function<void()> finish) {
    auto next = sink ? std::make_shared<const Sink>(std::move(sink), std::move(finish)) : nullptr;
    std::lock_guard lock(sink_lock);
    current_sink = std::move(next);
}

void finish_log() {
    if (auto sink = sink_now(); sink && sink->finish) sink->finish();
}

void log_record(const LogRecord& record) {
    if (auto sink = sink_now())
        sink->take(record);
    else if (record.level >= LogLevel::warning)
        std::cerr << std::string(record.message) + "\n";
}

}  // namespace kq
