#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "base/files.h"
#include "base/log.h"

namespace kq {

// Decides which records are written. "info,talvori_kq=debug" means the level "info" in general, and "debug"
// for targets that begin with "talvori_kq". If several names fit, the longest one is used. If any part is
// invalid, the filter is "info".
class LogFilter {
  public:
    explicit LogFilter(std::string_view directives);
    bool passes(const LogRecord& record) const;

  private:
    std::vector<std::pair<std::string, LogLevel>> levels;
};

// Writes all log records to a file while this object exists. Each run of the program has a new file. The
// records can also be printed to the standard output.
//
// The file is in the folder "logs" of the data folder. It ends at 20 MiB, and the nine previous files are
// kept. A separate thread writes each line at once, so that callers never wait for the disk. Before `open()`,
// and while the disk does not answer, up to 2,000 lines wait in memory, and later ones are dropped.
class LogFile {
  public:
    explicit LogFile(const fs::path& data_dir, bool copy_to_output = true);
    ~LogFile();
    LogFile(const LogFile&) = delete;

    void open();
    fs::path path() const;  // empty = no file yet

  private:
    void take(const LogRecord& record);
    void add(std::string line);
    void write_lines();
    void finish();

    const fs::path folder;
    const bool copy_to_output;
    const LogFilter filter;
    mutable std::mutex lock;  // not held while the thread writes to the disk
    std::condition_variable changed;
    fs::path file;
    std::deque<std::string> waiting;  // lines that are not written yet, or just being written
    std::uint64_t size = 0;           // bytes of all lines, written or waiting
    bool is_opened = false, has_ended = false;
    int descriptor = -1;
    std::thread writer;
};

}  // namespace kq
