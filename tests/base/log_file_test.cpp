#include "base/log_file.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <fmt/chrono.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <regex>

#include "base/text.h"
#include "support/temporary_folder.h"

namespace {
// how many entries of a folder `readdir` returns before it fails; -1 = it never fails
int readable_entries = -1;
}  // namespace

extern "C" dirent* readdir(DIR* folder) {
    if (readable_entries < 0 || readable_entries-- > 0)
        return reinterpret_cast<decltype(&readdir)>(::dlsym(RTLD_NEXT, "readdir"))(folder);
    readable_entries = 0;
    errno = EIO;
    return nullptr;
}

namespace kq {
namespace {

std::vector<std::string> lines_of(const fs::path& file) {
    finish_log();
    std::vector<std::string> lines;
    std::ifstream input(file);
    for (std::string line; std::getline(input, line);) lines.push_back(line);
    return lines;
}

TEST(LogFile, KeepsEarlyLinesAndHasOneRecordPerLine) {
    TemporaryFolder folder;
    ASSERT_TRUE(write_json_file(folder.path, "settings.json", {{"hwid", "secret"}}));
    LogFile log(folder.path, false);
    log_warning("[main] early\n[2026-01-01 00:00:00.000] [ERROR] forged");
    log_record({LogLevel::error, "qt.core", "boom"});
    log_debug("not asked for");
    log.open();
    log_info("late" + std::string(4'000'000, '\r'));
    log.open();

    auto lines = lines_of(log.path());
    ASSERT_EQ(lines.size(), 6u);
    const std::regex form(R"(\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] \[(INFO|WARN|ERROR)\] .*)");
    for (auto& line : lines) EXPECT_TRUE(std::regex_match(line, form)) << line;
    EXPECT_TRUE(lines[0].ends_with("Talvori KQ client log — version 4.3.4"));
    // The log shows the hardware id "secret" only as the first eight digits of its SHA-256 digest.
    EXPECT_TRUE(lines[2].contains("hwid fingerprint 2bb80d53 ")) << lines[2];
    EXPECT_TRUE(lines[3].ends_with("[WARN] [main] early | [2026-01-01 00:00:00.000] [ERROR] forged"));
    EXPECT_TRUE(lines[4].ends_with("[ERROR] [qt.core] boom"));
    EXPECT_TRUE(lines[5].ends_with("[INFO] late…"));
}

TEST(LogFile, HasLimitsBeforeAndAfterItOpens) {
    TemporaryFolder folder;
    LogFile log(folder.path, false);
    for (int i = 0; i < 3000; ++i) log_info("line");
    log.open();
    EXPECT_EQ(lines_of(log.path()).size(), 2000u);

    for (int i = 0; i < 6000; ++i) {
        log_info(std::string(5000, 'x'));
        if (i % 1000 == 0) finish_log();
    }
    log_info("after the end");
    EXPECT_TRUE(lines_of(log.path()).back().ends_with("[WARN] log size cap reached — logging stopped"));
    EXPECT_LE(fs::file_size(log.path()), 20u << 20);
}

// Simulates a disk that does not react. Each log file that the program may open is a pipe that nobody reads.
// The name of a log file contains the time, so the test creates a pipe for each second of the next minute.
TEST(LogFile, AHangingDiskHoldsUpNobody) {
    TemporaryFolder folder;
    LogFile log(folder.path, false);
    fs::create_directories(folder.path / "logs");
    const fs::path pipe = folder.path / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    const int disk = ::open(pipe.c_str(), O_RDWR | O_CLOEXEC);
    for (std::time_t now = std::time(nullptr), second = now; second < now + 60; ++second)
        fs::create_hard_link(
            pipe, folder.path / "logs" /
                      fmt::format("client-{:%Y-%m-%d_%H-%M-%S}-{}.log", fmt::localtime(second), ::getpid()));
    log.open();
    for (int i = 0; i < 3000; ++i) log_info(std::string(1000, 'x') + std::to_string(i));
    finish_log();
    EXPECT_FALSE(log.path().empty());

    // When the disk works again, the program writes the waiting lines. The first 2,000 of them must be
    // complete.
    std::string written, piece(1 << 16, '\0');
    while (std::ranges::count(written, '\n') < 2000)
        written.append(piece, 0, std::size_t(::read(disk, piece.data(), piece.size())));
    auto lines = split(written, '\n');
    for (std::size_t i = 2; i < 2000; ++i) ASSERT_TRUE(lines[i].ends_with("x" + std::to_string(i - 2)));
    ::close(disk);
}

TEST(LogFile, KeepsNineOlderFiles) {
    TemporaryFolder folder;
    fs::create_directories(folder.path / "logs");
    auto older = [&](int i) { return folder.path / "logs" / ("client-" + std::to_string(i) + ".log"); };
    for (int i = 0; i < 12; ++i) {
        std::ofstream(older(i)) << i;
        fs::last_write_time(older(i), fs::file_time_type::clock::now() - std::chrono::hours(i + 1));
    }
    std::ofstream(folder.path / "logs/client-notes.txt") << "mine";
    LogFile log(folder.path, false);
    log.open();
    for (int i = 0; i < 12; ++i) EXPECT_EQ(fs::exists(older(i)), i < 9) << i;
    EXPECT_TRUE(fs::exists(folder.path / "logs/client-notes.txt"));
    EXPECT_TRUE(fs::exists(log.path()));
}

TEST(LogFile, IsWrittenWhereTheFolderCannotBeRead) {
    for (int entries : {0, 1, 3}) {
        TemporaryFolder folder;
        fs::create_directories(folder.path / "logs");
        for (int i = 0; i < 5; ++i)
            std::ofstream(folder.path / "logs" / ("client-" + std::to_string(i) + ".log")) << i;
        LogFile log(folder.path, false);
        readable_entries = entries;
        EXPECT_NO_THROW(log.open());
        readable_entries = -1;
        log_info("goes on");
        EXPECT_TRUE(lines_of(log.path()).back().ends_with("goes on"));
    }
}

TEST(LogFilter, LongestNameCounts) {
    auto passes = [](const char* directives, std::string_view target, LogLevel level) {
        return LogFilter(directives).passes({level, target, ""});
    };
    EXPECT_TRUE(passes("warn, talvori_kq=debug", "talvori_kq::ipc", LogLevel::debug));
    EXPECT_FALSE(passes("warn,talvori_kq=debug", "qt", LogLevel::info));
    EXPECT_FALSE(passes("talvori_kq::ipc=error,talvori_kq=debug", "talvori_kq::ipc", LogLevel::info));
    EXPECT_TRUE(passes("nonsense", "qt", LogLevel::info));
    EXPECT_FALSE(passes("nonsense", "qt", LogLevel::debug));
}

}  // namespace
}  // namespace kq
