#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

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
// of the program; if wanted, also to the standard output. Until open() the lines wait in memory.
//
// The file lies in the folder "logs" of the data folder, ends at 20 MiB, and the nine before it are kept. A
// line that meets another one being written is dropped: whoever logs never waits.
class LogFile {
  public:
    explicit LogFile(const fs::path& data_dir, bool copy_to_output = true);
    ~LogFile();
    LogFile(const LogFile&) = delete;

    void open();
    fs::path path() const;  // empty when there is no file

  private:
    void write(const LogRecord& record);
    void write_line(std::string line);

    const fs::path folder;
    const bool copy_to_output;
    const LogFilter filter;
    mutable std::mutex lock;
    fs::path file;
    std::vector<std::string> pending;
    int descriptor = -1;
    std::uint64_t size = 0;
    enum { waiting, writing, ended } state = waiting;
};

}  // namespace kq
