/*
 * Checks which log files a user can list and read, how much of a long log is shown, and which logs
 * go into a report. The fixture creates a log folder inside a temporary one, so that a file can
 * also lie outside the log folder. Its write() makes each file older than the one before, so the
 * order of the calls decides which log is the newest.
 */
#include "features/reports/log_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace kq {
namespace {

struct LogFilesTest : testing::Test {
    TemporaryFolder home;
    // Uses `home`, so it must be declared after it.
    fs::path folder = home.path / "logs";
    int age = 0;

    LogFilesTest() { fs::create_directories(folder); }
    // Writes a log file. Each new file is an hour older than the previous one.
    void write(const std::string& name, std::string_view text) {
        std::ofstream(folder / name) << text;
        fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(++age));
    }
    // Returns either the answer or the error text, so tests can compare both in the same way.
    Json read(const Json& payload) {
        auto answer = read_client_log(folder, payload);
        return answer ? *answer : Json(answer.error().text);
    }
};

TEST_F(LogFilesTest, OnlyLogsOfTheFolderCanBeSeen) {
    write("client-new.log", "one\r\ntwo\n");
    write("notes.LOG", "");
    // None of these names is allowed: a space, a leading dot, two dots in a row, and another
    // extension.
    for (auto name : {"client 1.log", ".hidden.log", "x..log", "settings.json"}) write(name, "secret");
    std::ofstream(home.path / "outside.log") << "secret";
    // The link and the directory below have allowed names, so the name alone is not enough to
    // decide.
    fs::create_symlink(home.path / "outside.log", folder / "link.log");
    fs::create_directory(folder / "old.log");

    // The second argument is the log being written at the moment; only that entry is marked as
    // current. The newest file comes first.
    auto files = list_client_logs(folder, folder / "notes.LOG");
    ASSERT_EQ(files.size(), 2);
    EXPECT_EQ(files[0].name, "client-new.log");
    EXPECT_FALSE(files[0].current);
    EXPECT_TRUE(files[1].current);

    // The name is trimmed, CRLF becomes a plain line break and the last line break is dropped. The
    // size still counts the bytes in the file: 3 + 2 + 3 + 1 = 9.
    EXPECT_EQ(read({{"name", " client-new.log "}}), Json({{"name", "client-new.log"},
                                                          {"text", "one\ntwo"},
                                                          {"lines", 2},
                                                          {"truncated", false},
                                                          {"size", 9}}));
    EXPECT_EQ(read({{"name", "notes.LOG"}})["lines"], 0);
    // The name is refused before the file is looked for, so "settings.json" gets this message
    // although it exists.
    for (auto name : {"../outside.log", "/etc/x.log", "settings.json", ".hidden.log", "x..log", ""})
        EXPECT_EQ(read({{"name", name}}), "Ungültiger Dateiname") << name;
    EXPECT_EQ(read({{"name", "gone.log"}}), "Log-Datei nicht gefunden");
    for (auto name : {"link.log", "old.log"})
        EXPECT_EQ(read({{"name", name}}), "Log-Datei liegt nicht im Log-Ordner") << name;
    // A missing folder gives an empty list, but reading from it is an error.
    folder = home.path / "nowhere";
    EXPECT_TRUE(list_client_logs(folder, {}).empty());
    EXPECT_EQ(read({{"name", "a.log"}}), "Log-Ordner nicht gefunden");
}

TEST_F(LogFilesTest, ALongLogShowsItsEnd) {
    std::string text;
    for (int i = 0; i < 3000; ++i) text += std::to_string(i) + "\n";
    write("a.log", text);
    // A missing, negative, fractional or textual number means the default of 2000 lines. 0 is
    // raised to 1, and 50000 returns all 3000 lines. The last line, "2999", is always included.
    for (auto& [wanted, lines] : std::vector<std::pair<Json, int>>{
             {nullptr, 2000}, {0, 1}, {10, 10}, {50000, 3000}, {-5, 2000}, {10.5, 2000}, {"100", 2000}}) {
        Json answer = read({{"name", "a.log"}, {"maxLines", wanted}});
        EXPECT_EQ(answer["lines"], lines) << wanted;
        EXPECT_EQ(answer["truncated"], lines < 3000);
        EXPECT_TRUE(answer["text"].get<std::string>().ends_with("2999"));
    }
    constexpr std::size_t most = 4 << 20;
    // The three added bytes make the file exactly 4 MiB, so it is read completely and has two
    // lines.
    write("whole.log", std::string(most - 3, 'x') + "\ny\n");
    EXPECT_EQ(read({{"name", "whole.log"}})["lines"], 2);
    // One byte more, and reading starts inside the first line. What is left of that line is
    // dropped, so only "y" remains.
    write("cut.log", std::string(most - 2, 'x') + "\ny\n");
    EXPECT_EQ(read({{"name", "cut.log"}})["text"], "y");
}

TEST_F(LogFilesTest, AReportTakesTheLogsThatSaySomething) {
    auto names = [&] {
        std::string all;
        for (auto& log : read_report_logs(folder, "")) all += log.name + " ";
        return all;
    };
    EXPECT_EQ(names(), "");
    write("client-short.log", std::string(1000, 'x'));
    write("client-empty.log", "");
    write("other.log", std::string(9000, 'x'));
    // The empty log says nothing, and "other.log" is left out despite its size because its name
    // does not start like a client log.
    EXPECT_EQ(names(), "client-short.log ");
    write("client-b.log", std::string(3000, 'x'));
    // The short log is newer but comes second, because a longer log is preferred.
    EXPECT_EQ(names(), "client-b.log client-short.log ");
    write("client-a.log", std::string(5000, 'x'));
    // With two long logs there is no more room for the short one. These two are in order of age,
    // newest first.
    EXPECT_EQ(names(), "client-b.log client-a.log ");

    write("client-a.log", std::string(3000, 'x') + " voice.example.org\n");
    write("client-b.log", std::string(3000, 'x') + " at Voice.example.org\n");
    // The two logs spell the server differently, yet both get number 1. So all logs of a report
    // share one numbering, and the reader can tell that it is the same server.
    for (auto& log : read_report_logs(folder, "")) EXPECT_TRUE(log.content.ends_with(" <server-1>\n"));
}

}  // namespace
}  // namespace kq
