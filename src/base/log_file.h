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

// Which records are kept: "info,talvori_kq=debug" is info for all, and debug for what our own parts say. The
// longest name that begins a target counts. What cannot be understood gives "info".
class LogFilter {
  public:
    explicit LogFilter(std::string_view directives);
    bool passes(const LogRecord& record) const;

  private:
    std::vector<std::pair<std::string, LogLevel>> levels;
};

// Takes everything that is logged, from its construction to its end, and writes it into one file for each run
// of the program; if wanted, also to the standard output.
//
// The file lies in the folder "logs" of the data folder, ends at 20 MiB, and the nine before it are kept. A
// thread of its own writes it, each line at once: whoever logs never waits for a disk. Until open(), and
// while the disk stands, 2,000 lines wait in memory, and later ones are dropped.
class LogFile {
  public:
    explicit LogFile(const fs::path& data_dir, bool copy_to_output = true);
    ~LogFile();
    LogFile(const LogFile&) = delete;

    void open();
    fs::path path() const;  // empty when there is no file

  private:
    void take(const LogRecord& record);
    void add(std::string line);
    void write_lines();
    void finish();

    const fs::path folder;
    const bool copy_to_output;
    const LogFilter filter;
    mutable std::mutex lock;  // never held while the disk is at work
    std::condition_variable changed;
    fs::path file;
    std::deque<std::string> waiting;  // the first one until it is written
    std::uint64_t size = 0;           // of all that were added
    bool is_opened = false, has_ended = false;
    int descriptor = -1;
    std::thread writer;
};

}  // namespace kq
