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

// Decides which records are kept. "info,talvori_kq=debug" means the level info for all, and debug for targets
// that begin with "talvori_kq". The longest name that fits counts. If any part cannot be understood, the
// filter is "info".
class LogFilter {
  public:
    explicit LogFilter(std::string_view directives);
    bool passes(const LogRecord& record) const;

  private:
    std::vector<std::pair<std::string, LogLevel>> levels;
};

// Writes everything that is logged while this object exists into a file, a new one for each run of the
// program; if wanted, also to the standard output.
//
// The file lies in the folder "logs" of the data folder. It ends at 20 MiB, and the nine files before it are
// kept. A thread of its own writes each line at once, so that callers never wait for the disk. Before
// `open()`, and while the disk does not respond, up to 2,000 lines wait in memory; later ones are dropped.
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
    std::deque<std::string> waiting;  // the first line stays until it is written
    std::uint64_t size = 0;           // bytes of all lines so far
    bool is_opened = false, has_ended = false;
    int descriptor = -1;
    std::thread writer;
};

}  // namespace kq
